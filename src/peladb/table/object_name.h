// The names of tables on a shared tier: "cf-<family>/<nonce>-<table number>". The nonce tells the
// databases apart that publish there. A table's files are its name with ".klog" and ".vlog".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace peladb {

std::string format_object_name(std::string_view family, uint64_t nonce, uint64_t table_id);

// Whether format_object_name() makes this name for the family. Only such a name from outside may
// become a path.
bool is_object_name_of(std::string_view family, std::string_view name);

// None when it cannot be read.
std::optional<uint64_t> nonce_of_object(std::string_view name);

}  // namespace peladb

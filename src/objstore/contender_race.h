// Multi-writer compare-and-swap, proven by contention: separate processes, each with its own handle
// on the bucket, race for one object with the same conditional put, and exactly one of them must
// win every race.
//
// The contenders are this same executable, started again with KORVEL_CAS_CONTENDER in its
// environment. The main function of every program that runs a race therefore checks that variable
// before it does anything else, and answers with cas_contender_worker().
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "objstore/object_store.h"

namespace korvel::objstore::capability {

inline constexpr const char* CONTENDER_VARIABLE = "KORVEL_CAS_CONTENDER";

// Exit codes of a contender.
inline constexpr int CONTENDER_WON = 10;
inline constexpr int CONTENDER_REFUSED = 11;
inline constexpr int CONTENDER_FAILED = 12;

inline constexpr size_t CONTENDERS = 4;

// Runs create-only and version-matched races in turn, eight in all. False when one had several
// winners or, time and again, none. An error means that a race could not be run at all, which says
// nothing about the store. Leaves its objects under `prefix` to the caller.
Result<bool> prove_multi_writer_cas(ObjectStore& store, const std::string& spec,
                                    const std::string& prefix);

// One race for `key`; returns the contenders' exit codes. `kind` is "if-none-match", or "if-match"
// with the version to match.
Result<std::array<int, CONTENDERS>> run_contenders(const std::string& spec, const std::string& key,
                                                   std::string_view kind,
                                                   const std::optional<std::string>& version);

// The whole life of one contender: reads its task from the environment, waits for the start signal,
// makes one put and returns the exit code. `kind` is the value of CONTENDER_VARIABLE.
int cas_contender_worker(std::string_view kind);

}  // namespace korvel::objstore::capability

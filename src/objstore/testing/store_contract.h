// What every backend of the bucket interface must do. The tests are in store_contract_test.cc; a
// backend runs them by instantiating them with a way to open a store:
//
//   INSTANTIATE_TEST_SUITE_P(Memory, StoreContract, testing::Values(Backend{open_memory}));
#pragma once

#include <functional>
#include <memory>
#include <ostream>
#include <string>
#include <string_view>

#include <gtest/gtest.h>

#include "objstore/object_store.h"

namespace korvel::objstore {

struct Backend {
  // Called once a test. The store need not be empty, and may be one that other tests use meanwhile.
  std::function<std::shared_ptr<ObjectStore>()> open;

  friend void PrintTo(const Backend&, std::ostream* out) { *out << "a backend"; }
};

class StoreContract : public testing::TestWithParam<Backend> {
 protected:
  void SetUp() override;
  void TearDown() override;

  // Every test keeps to keys of its own.
  std::string key(std::string_view name) const { return prefix_ + std::string(name); }

  std::shared_ptr<ObjectStore> store_;
  std::string prefix_;
};

// The worker processes of the tests are this test binary with this variable, which names the store
// to work on as reopen_spec() gives it. They read orders from standard input.
inline constexpr const char* STORE_WORKER_VARIABLE = "KORVEL_TEST_STORE_WORKER";
int run_store_worker(const char* spec);

}  // namespace korvel::objstore

/*
 * Round-trips plans through encode_plan and decode_plan to pin the largest proximity distance that
 * decoding accepts.
 */
#include "server/fanout/wire_plan.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace korvel::server::wire {
namespace {

using index::PffParams;

TEST(WirePlanTest, RefusesProximityDistancesThatWouldMakeScoringQuadratic) {
  SchemaCache schemas;
  for (const auto distance : {&PffParams::immediate, &PffParams::close, &PffParams::near}) {
    coordinator::UnitQuery plan;
    plan.pff.*distance = 1024;
    EXPECT_EQ(decode_plan(encode_plan(plan, {}).value(), schemas).value().pff, plan.pff);

    // One past the bound, 1025 must still encode, since value() needs a result, so the refusal can
    // only come from decode_plan.
    plan.pff.*distance = 1025;
    const auto refused = decode_plan(encode_plan(plan, {}).value(), schemas);
    ASSERT_FALSE(refused);
    EXPECT_THAT(refused.error().message(),
                testing::HasSubstr("wire proximity distance 1025 exceeds 1024"));
  }
}

}  // namespace
}  // namespace korvel::server::wire

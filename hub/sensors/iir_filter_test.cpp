#include "hub/sensors/iir_filter.h"

#include <gtest/gtest.h>

#include <string>

#include "kernel/native/stopped.h"

void HMX_assert_fail(u64 value, const char*, u32) { throw Stopped(std::to_string(value)); }

namespace {
constexpr s32 kOne = 1 << 16;
constexpr float kNumerator[] = {0.5f, 0.25f, 0.125f}, kDenominator[] = {-0.5f, 0.25f};

TEST(IIRFilter, HasTheExpectedImpulseResponse) {
  IIRFilter filter;
  filter.init({kNumerator, kDenominator, 3});
  // Response to a single 1 followed by zeros.
  constexpr s32 kReportIsAnswerFlag[] = {kOne / 2, kOne / 2, kOne / 4, 0, -kOne / 16};
  for (u32 i = 0; i < 5; ++i) {
    EXPECT_EQ(filter.step(i ? 0 : kOne), kReportIsAnswerFlag[i]) << i;
    EXPECT_EQ(filter.has_settled(), i >= 3);
  }
  filter.reset();
  EXPECT_FALSE(filter.has_settled());
  EXPECT_EQ(filter.step(0), 0);
}

TEST(IIRFilter, RefusesAnInvalidDesign) {
  IIRFilter filter;
  EXPECT_THROW(filter.init({kNumerator, std::span(kDenominator).first(1), 0}), Stopped);
}
}  // namespace

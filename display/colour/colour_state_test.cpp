#include "display/colour/colour_state.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kernel/native/registers.h"
#include "soc/storage.h"

namespace {
constexpr LutKnot kEven[] = {{0, 0}, {4, 0x10'0000}};
constexpr LutLayout kLayout{
    .samples = 5, .knots = kEven, .full_scale = 10'000, .output_bits = 16, .table_register = 0x1000};

struct Registers {
  Registers() { stream.init({window.base, window.size, 1}); }
  soc::RegisterStorage storage;
  const NativeRegisterWindow window{0x1000'0000, 0x40'0000, storage};
  VelkoRegisterStream stream;
};

TEST(ColourState, EachStageOfThePipeHasItsOwnCurve) {
  Registers registers;
  const CurveParams square{.type = 1, .g = 2}, root{.type = 1, .g = 0.5f};
  DisplayColorState state{.is_active = true, .source = {&square}, .destination = &root, .output = {&square}};
  const struct {
    CurveStage stage;
    double half;  // result for an input of 0.5
  } cases[] = {
      {CurveStage::blender, 0.5}, {CurveStage::encoding, 0.25}, {CurveStage::decoding, std::pow(0.5, 2.2)}};
  for (const auto& [stage, half] : cases) {
    EXPECT_TRUE(program_curve_lut(state, registers.stream, stage, kLayout, 1));
    EXPECT_NEAR(static_cast<double>(registers.storage.get(0x1008)), half * 10'000, 1);
  }
  state.contrast = 0.5f;  // cuts off 0.25 at each end of the output range, so results below 0.25 become 0
  EXPECT_TRUE(program_curve_lut(state, registers.stream, CurveStage::encoding, kLayout, 1));
  EXPECT_EQ(registers.storage.get(0x1004), 0u);

  registers.storage.logs = true;
  state.output = {};
  EXPECT_FALSE(program_curve_lut(state, registers.stream, CurveStage::encoding, kLayout, 1));
  state.is_active = false;
  EXPECT_FALSE(program_curve_lut(state, registers.stream, CurveStage::decoding, kLayout, 1));
  EXPECT_TRUE(registers.storage.writes.empty());
}

}  // namespace

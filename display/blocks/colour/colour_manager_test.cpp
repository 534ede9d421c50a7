#include "display/blocks/colour/colour_manager.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "display/colour/conversions.h"
#include "display/native/pipe.h"

namespace {
constexpr u32 kControl = 0x64004, kMatrix = 0x64014, kSignalMatrix = 0x65438, kGamma = 0x70000,
              kDegamma = 0x7240C;

struct Calibration : CurveCalibrationProvider {
  Layout get_engamma_layout() const override { return {pairs, 3}; }
  bool fill_sample_positions(std::span<double> positions) const override {
    std::ranges::copy(std::array{0.0, 0.25, 1.0}, positions.begin());
    return is_known;
  }
  // {index, value} of the first and the last of three samples. The value of the middle sample is interpolated: 0.5. Its
  // position is 0.25 (see `fill_sample_positions`), so the curve converts 0.25 to 0.5.
  const LutKnot pairs[2]{{0, 0}, {2, 0x10'0000}};
  bool is_known = true;
};

struct ColourManager : testing::Test {
  ColourManager() {
    block.did_boot();
    block.did_power_on();
    block.register_matrix_handler(handler);
  }
  u32 frame(u32 offset, bool is_passthrough = false) {
    EXPECT_EQ(block.program_frame({}, is_passthrough), GXV_OK);
    return static_cast<u32>(pipe.registers.get(offset));
  }
  void set(GXV::RuntimeProperty id, u32 value) { EXPECT_EQ(pipe.properties.set(id, value), GXV_OK); }

  NativePipe pipe;
  Calibration calibration;
  GXV::MatrixHandler handler{2};
  GXV::UPBlock_ColorManager block{pipe, calibration};
};

TEST_F(ColourManager, IsBypassedUnlessItIsNeeded) {
  EXPECT_EQ(frame(kControl), 0u);
  MatrixRecord half{};
  half[3] = half[7] = half[11] = kOne32 / 2;
  handler.set(half);
  EXPECT_EQ(frame(kControl), 9u);
  for (const u32 diagonal : {0u, 16u, 32u}) EXPECT_NEAR(frame(kMatrix + diagonal), 0x800, 1);

  pipe.registers.logs = true;
  frame(kControl);
  EXPECT_TRUE(pipe.registers.writes.empty());
  EXPECT_EQ(frame(kControl, true), 0u);
  frame(kControl, true);
  EXPECT_EQ(pipe.registers.writes.size(), 1u);
  EXPECT_EQ(frame(kControl), 9u);
  EXPECT_EQ(pipe.registers.writes.size(), 2u);

  pipe.registers.set(kControl, 0);  // the registers lose their values while the display is off
  block.did_power_on();
  EXPECT_EQ(frame(kControl), 9u);

  handler.set_enabled(false);
  EXPECT_EQ(frame(kControl), 0u);
}

// It must not be restarted later, for example when a change of the run mode writes all registers again.
TEST_F(ColourManager, IsRestartedOnlyAfterItWasWithoutPower) {
  constexpr u32 kRestart = 0x65420;
  pipe.screen_space = kUnknownSpace;  // enables the block
  const auto is_restarted = [&] {
    pipe.registers.set(kRestart, 0);
    return frame(kRestart) == 2;
  };
  EXPECT_FALSE(is_restarted());
  block.will_power_off();
  block.did_power_on();
  EXPECT_TRUE(is_restarted());
  block.mark_all_registers_dirty();  // as if the last frame had been discarded
  EXPECT_TRUE(is_restarted());
  EXPECT_FALSE(is_restarted());
  block.mark_all_registers_dirty();
  EXPECT_FALSE(is_restarted());
}

TEST_F(ColourManager, ConvertsDisplayP3ToThePanelsColourSpace) {
  pipe.screen_space = kUnknownSpace;  // treated as sRGB, so the colours are converted from Display P3 to sRGB
  EXPECT_EQ(frame(kControl), 9u);
  EXPECT_EQ(pipe.registers.get(kMatrix), 0x1399u);      // 1.2249
  EXPECT_EQ(pipe.registers.get(kMatrix + 4), 0xFC67u);  // -0.2249
}

TEST_F(ColourManager, AppliesTheSecondMatrixToEncodedColours) {
  set(GXV::RuntimeProperty::blendOutCSCMethod, kInvertColours);
  EXPECT_EQ(frame(kControl), 0xE09u);
  EXPECT_EQ(pipe.registers.get(kSignalMatrix), 0xF000u);
  for (const u32 channel : {0u, 2 * 0xC04u}) {
    EXPECT_EQ(pipe.registers.get(kGamma + channel + 4 * 768), 0x20'0000u);
    EXPECT_NEAR(static_cast<double>(pipe.registers.get(kGamma + channel + 4 * 256)) / 0x20'0000, 0.27730,
                1e-4);
  }
  EXPECT_NEAR(static_cast<double>(pipe.registers.get(kDegamma + 4 * 256)) / 0x3'FFFF, 0.21404, 1e-4);

  block.set_contrast_clip(0.2f);
  frame(kControl);
  EXPECT_EQ(pipe.registers.get(kGamma + 4 * 20), 0u);           // encoded as 0.06; values below 0.1 become 0
  EXPECT_EQ(pipe.registers.get(kGamma + 4 * 740), 0x20'0000u);  // encoded as 0.95; values above 0.9 become 1
}

TEST_F(ColourManager, DecodesWithSrgbIfThereIsNoCalibrationCurve) {
  set(GXV::RuntimeProperty::blendOutCSCMethod, kInvertColours);
  set(GXV::RuntimeProperty::cmDegammaMethod, 1);
  frame(kControl);
  EXPECT_NEAR(static_cast<double>(pipe.registers.get(kDegamma + 4 * 128)) / 0x3'FFFF, 0.5, 1e-4);
  calibration.is_known = false;
  block.did_power_on();
  frame(kControl);
  EXPECT_NEAR(static_cast<double>(pipe.registers.get(kDegamma + 4 * 256)) / 0x3'FFFF, 0.21404, 1e-4);
}

TEST_F(ColourManager, IgnoresMatricesWithAnUnsupportedIndex) {
  GXV::MatrixHandler other(0);
  MatrixRecord half{};
  half[3] = kOne32 / 2;
  block.register_matrix_handler(other);
  other.set(half);
  EXPECT_EQ(frame(kControl), 0u);
}

// A provider (`GammaScaleState`) determines the gamma curve. The curve of a provider without a name is written with the
// next frame. A provider with a name decides when its curve is written, by calling `flush_gamma`. The first curve after
// power-on is always written.
TEST_F(ColourManager, WritesTheGammaCurveOfANamedSourceOnlyOnRequest) {
  constexpr u32 kHalf = kGamma + 4 * 640;
  GXV::TransferCurveClient& client = block;
  const auto half = [&] { return static_cast<double>(frame(kHalf)) / 0x20'0000; };
  set(GXV::RuntimeProperty::blendOutCSCMethod, kInvertColours);
  GammaScaleState provider{.name = "", .factor = 0.5f};
  client.set_curve_provider(&provider);
  client.gamma_source_changed();
  EXPECT_NEAR(half(), 0.7297, 1e-3);  // a plain gamma of 2.2
  provider = {.name = "somebody"};
  client.gamma_source_changed();
  EXPECT_NEAR(half(), 0.7297, 1e-3);
  client.flush_gamma();
  EXPECT_NEAR(half(), 0.7354, 1e-3);  // the sRGB curve
  pipe.registers.set(kHalf, 0);
  block.did_power_on();
  block.did_program_static();
  EXPECT_NEAR(half(), 0.7354, 1e-3);
}

TEST_F(ColourManager, UsesTheGammaCurveSpecifiedForThePicture) {
  constexpr u32 kHalf = kGamma + 4 * 640;
  const CurveParams square{.type = 1, .g = 2};
  DisplayColorState state{.is_active = true, .output = {.params = &square}};
  set(GXV::RuntimeProperty::blendOutCSCMethod, kInvertColours);
  block.set_reference(&state);
  block.reference_changed();
  EXPECT_EQ(frame(kHalf), 0x8'0000u);
  state.is_active = false;
  block.reference_changed();
  EXPECT_GT(frame(kHalf), 0x10'0000u);
}
}  // namespace

#include "display/blocks/blend.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

namespace {
constexpr u32 kControl = 0x60004, kRed = 0x60010, kInputs = 0x60014, kCurve = 0x6001C;

struct BlendBlock : testing::Test {
  BlendBlock() {
    block.did_boot();
    block.did_power_on();
  }
  u32 at(u32 offset) const { return static_cast<u32>(pipe.registers.get(offset)); }
  void program(GXV::LayerCrossbar crossbar) {
    if (request->has_background_colour()) crossbar.colour = +request->swap.colour;
    block.program_degamma(*request, crossbar);
  }

  NativePipe pipe;
  GXV::UPBlock_Blend_v1 block{pipe};
  const Ref<GXV::SwapRequest> request = make<GXV::SwapRequest>();
};

GXV::Layer layer(u32 format, u8 alpha_mode = 0) {
  return {.surface = make<GXV::Surface>(HostSurface{.alpha_mode = alpha_mode, .format = format})};
}

TEST_F(BlendBlock, SelectsTheAlphaBlendingModeOfEachLayer) {
  constexpr u32 kOff = 0, kWeighted = 0x10, kPlain = 0x20, kNoAlpha = 0x30;
  const GXV::Layer weighted = layer('BGRA'), plain = layer('BGRA', 1), opaque = layer('L565'),
                   video = layer('420v');
  const auto input = [](const GXV::Layer& layer, bool covers_panel = false) {
    return GXV::PlaneInput{
        .layer = &layer, .covers_panel = covers_panel, .is_rgb = layer.surface->format != '420v'};
  };
  const struct {
    const char* name;
    GXV::PlaneInput first, second;
    u32 first_mode, second_mode;
    bool is_bypassed, keeps_blending = false;
  } cases[] = {
      {"nothing", {}, {}, kOff, kOff, false},
      {"two", input(plain), input(weighted, true), kPlain, kWeighted, false},
      {"without alpha", input(opaque), input(video), kNoAlpha, kWeighted, false},
      {"one that leaves some of the background", input(plain), {}, kPlain, kOff, false},
      {"one that covers all", input(plain, true), {}, kWeighted, kOff, true},
      {"the same, blended nevertheless", input(plain, true), {}, kPlain, kOff, false, true},
  };
  for (const auto& [name, first, second, first_mode, second_mode, is_bypassed, keeps_blending] : cases) {
    SCOPED_TRACE(name);
    GXV::LayerCrossbar crossbar;
    crossbar.planes = {first, second};
    block.keep_blending = keeps_blending;
    program(crossbar);
    EXPECT_EQ(at(kInputs), 0x3FFF'FC00 | first_mode);
    EXPECT_EQ(at(kInputs + 4), 0x3FFF'FC01 | second_mode);
    EXPECT_EQ(at(kControl), 0x10u | is_bypassed);
  }
}

TEST_F(BlendBlock, KeepsTheBackgroundUntilASwapChangesIt) {
  request->swap.enabled = kSwapHasBackgroundColour;
  request->swap.colour = 0x80'0000;
  program({});
  EXPECT_EQ(at(kRed), 0x80'8080u);
  request->swap.enabled = 0;
  request->swap.colour = 0;
  program({});
  EXPECT_EQ(at(kRed), 0x80'8080u);
}

TEST_F(BlendBlock, WritesItsSrgbDecodingCurveAfterEachPowerOn) {
  constexpr u32 kWhite = kCurve + 4 * 1024;
  request->swap.enabled = 1;
  request->layers[0] = layer('BGRA');
  request->layers[0].source = request->layers[0].destination = {0, 0, 8, 8};
  GXV::ActiveRegion region{*request, {}};
  for (u32 i = 0; i < 2; ++i) {
    EXPECT_FALSE(block.is_ready(region));
    program({});
    EXPECT_TRUE(block.is_ready(region));
    EXPECT_EQ(at(kWhite), 0xFF'FFFFu);
    pipe.registers.set(kWhite, 0);
    program({});
    EXPECT_EQ(at(kWhite), 0u);  // an unchanged curve is not written again
    block.will_power_off();
    block.did_power_on();
  }
}

TEST_F(BlendBlock, UsesSrgbUnlessAnotherCurveIsActive) {
  constexpr u32 kHalf = kCurve + 4 * 512, kOne = 0x100'0000;
  const CurveParams square{.type = 1, .g = 2}, root{.type = 1, .g = 0.5f};
  DisplayColorState state{.source = {&square}};
  block.set_curve_object(&state);
  request->swap.enabled = kSwapHasBackgroundColour;
  request->swap.colour = 0xFF'0000 & 0xBC'0000;  // red with the sRGB value 0xBC, which is half of the light
  const auto expect = [&](bool is_active, u32 half, u32 red) {
    state.is_active = is_active;
    block.mark_curve_changed();
    program({});
    EXPECT_NEAR(at(kHalf), half, 2);
    EXPECT_NEAR(at(kRed), red, 0x1'0000);
  };
  expect(true, kOne / 4, 0xB5'04F3);
  expect(false, 0x36'CB62, 0xBC'BCBC);
  state.destination = &root;
  expect(true, kOne / 2, 0x80'0000);
  // The light x becomes 0.25 * sqrt(x / 0.25), which is half of sqrt(x).
  block.set_curve_scale(0.25f);
  program({});
  EXPECT_NEAR(at(kHalf), kOne / 4, 2);
  pipe.registers.set(kHalf, 0);
  program({});
  EXPECT_EQ(at(kHalf), 0u);  // an unchanged curve is not written again
}
}  // namespace

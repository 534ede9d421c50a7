#include "display/pipeline/panel/layer_headroom.h"

#include <gtest/gtest.h>

namespace {
struct LayerHeadroom : testing::Test, GXV::LayerHeadroom::Listener {
  LayerHeadroom() { headroom.attach(*this); }
  void on_headroom_changed() override { ++changes; }
  void show(u32 brightest, u32 reference) {
    const auto request = make<GXV::SwapRequest>();
    request->swap.enabled = 1 << kLayer;
    if (reference)
      request->layers[kLayer].surface =
          make<GXV::Surface>(HostSurface{.brightest = brightest, .reference = reference});
    headroom.program_swap(*request, panel);
  }
  const GXV::LayerHeadroom::HeadroomValues& figures() const { return headroom.of(kLayer); }

  static constexpr u32 kLayer = 2;
  GXV::MatrixHandler matrix{2};
  DisplayColorState curves;
  GXV::LayerHeadroom headroom{matrix, curves};
  GXV::LayerHeadroom::Panel panel{1, 200};
  int changes = 0;
};

TEST_F(LayerHeadroom, IsPanelWhiteDividedByTheBrightestSignal) {
  constexpr float kSignalOfTwo = 1.3532f;  // the sRGB signal for twice the light of white
  const struct {
    u32 brightest, reference;
    float headroom, nits;
    int changes;
  } cases[] = {{100, 100, 1, 200, 1},
               {300, 300, 1, 200, 1},
               {200, 100, 1 / kSignalOfTwo, 200, 2},
               {0, 0, 0, 0, 2},
               {100, 100, 1, 200, 3}};
  for (const auto& [brightest, reference, room, nits, told] : cases) {
    show(brightest, reference);
    EXPECT_NEAR(figures().headroom, room, 0.01) << brightest;
    EXPECT_FLOAT_EQ(figures().reference, nits) << brightest;
    EXPECT_EQ(changes, told) << brightest;
  }
  const CurveParams square{.type = 1, .g = 2};
  curves = {.is_active = true, .source = {.params = &square}};
  show(400, 100);
  EXPECT_FLOAT_EQ(figures().headroom, 0.5f);
  curves.is_active = false;
  panel = {0.5f, 100};
  show(100, 100);
  EXPECT_EQ(figures(), (GXV::LayerHeadroom::HeadroomValues{0.5f, 100}));
}

// The gain is determined by the matrix row with the largest sum of positive or of negative coefficients.
TEST_F(LayerHeadroom, IncludesTheGainOfTheMatrix) {
  const auto expect = [&](std::array<double, 3> row, float gain) {
    MatrixRecord record{};
    for (u32 i = 0; i < 3; ++i) record[6 + i] = static_cast<s64>(row[i] * 0x1p32);
    matrix.set(record);
    show(100, 100);
    EXPECT_NEAR(figures().reference, 200 / gain, 0.01);
  };
  expect({0.5, 1, 0.5}, 2);
  expect({0.5, -1.5, -2.5}, 4);
  expect({0.25, 0.25, 0.25}, 1);
}
}  // namespace

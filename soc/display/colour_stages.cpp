#include "soc/display/colour_stages.h"

#include <algorithm>

#include "soc/display/pixel_compensation.h"

namespace soc {
namespace {
constexpr CurveKnot kGammaKnots[] = {{0, 0},          {256, 1.0f / 16}, {384, 1.0f / 8},
                                     {512, 1.0f / 4}, {640, 1.0f / 2},  {768, 1}};
constexpr CurveKnot kDegammaKnots[] = {{0, 0}, {512, 1}};
constexpr CurveKnot kEncodingKnots[] = {{0, 0},         {128, 0x1p-11f}, {192, 0x1p-10f}, {256, 0x1p-9f},
                                        {320, 0x1p-8f}, {384, 0x1p-7f},  {448, 0x1p-6f},  {512, 0x1p-5f},
                                        {576, 0x1p-4f}, {640, 0x1p-3f},  {704, 0x1p-2f},  {768, 0x1p-1f},
                                        {832, 1}};
constexpr CurveKnot kPanelCurveKnots[] = {{0, 0}, {256, 1}};
constexpr CurveKnot kGainKnots[] = {{0, 0}, {16, 16}};

bool is_register_bit_set(const RegisterStorage& registers, u64 control, u32 bit) {
  return registers.get(control) >> bit & 1;
}
}  // namespace

ColourStages::ColourStages(const RegisterStorage& registers) {
  gains_.fill(pixel_gain(registers));
  if (is_register_bit_set(registers, 0x64004, 0)) read_colour_manager(registers);
  if (is_register_bit_set(registers, 0x78004, 0)) read_white_point(registers);
  if (is_register_bit_set(registers, 0x7C004, 0)) read_panel_curves(registers);
}

void ColourStages::read_colour_manager(const RegisterStorage& registers) {
  constexpr u64 kControl = 0x64004;
  if (is_register_bit_set(registers, kControl, 3))
    matrix_.emplace(registers, MatrixRegisterOffsets::from(0x64008), 24, 30);
  if (is_register_bit_set(registers, kControl, 9)) gamma_.emplace(registers, 0x70000, kGammaKnots, 0x1p21f);
  if (is_register_bit_set(registers, kControl, 10))
    signal_matrix_.emplace(registers, MatrixRegisterOffsets::from(0x6542C), 21);
  if (is_register_bit_set(registers, kControl, 11))
    degamma_.emplace(registers, 0x7240C, kDegammaKnots, 0x3'FFFF);
}

void ColourStages::read_white_point(const RegisterStorage& registers) {
  constexpr u64 kControl = 0x78004;
  if (is_register_bit_set(registers, kControl, 1))
    white_matrix_.emplace(registers, MatrixRegisterOffsets::from(0x78010), 18);
  const auto apply = [&](const CurveTables& table, float position) {
    const Light gains = table({position, position, position});
    for (u32 i = 0; i < 3; ++i) gains_[i] *= gains[i];
  };
  if (is_register_bit_set(registers, kControl, 3)) {
    // The gains depend on a position in a table, which has 4 fractional bits for places between two entries. If bit 0
    // of `whole` is set, the other bits are the position for the whole picture.
    constexpr float kPlace = 16;
    const u64 whole = registers.get(0x7804C);
    temperature_gains_ = {registers, 0x78160, kGainKnots, 0x1p19f};
    if (whole & 1)
      apply(temperature_gains_, static_cast<float>(whole >> 1) / kPlace);
    else
      temperatures_.emplace(registers, 0x78050, 0x78094, 0x7A000, kPlace);
  }
  if (is_register_bit_set(registers, kControl, 4))
    apply({registers, 0x78230, kGainKnots, 0x1p19f}, static_cast<float>(registers.get(0x7822C)) / 0x3FF * 16);
  if (is_register_bit_set(registers, kControl, 5))
    for (u32 i = 0; i < 3; ++i)
      uniformity_.emplace_back(registers, 0x782FC, 0x78340, 0x7A510 + 0x510 * i, 0x1p19f);
}

Light ColourStages::gains_at(u32 x, u32 y) const {
  Light gains = gains_;
  if (temperatures_) {
    const float position = temperatures_->at(x, y);
    const Light here = temperature_gains_({position, position, position});
    for (u32 i = 0; i < 3; ++i) gains[i] *= here[i];
  }
  for (u32 i = 0; i < uniformity_.size(); ++i) gains[i] *= uniformity_[i].at(x, y);
  return gains;
}

void ColourStages::read_panel_curves(const RegisterStorage& registers) {
  constexpr float kOne = 0x1p14f;
  for (u32 i = 0; i < pattern_.size(); ++i) pattern_[i] = registers.get(0x7C010 + 4 * i) & 7;
  // A register contains two entries. The last entry of each table is stored separately, behind all tables.
  if (is_register_bit_set(registers, 0x7C004, 3)) {
    std::vector<float> entries;
    for (u32 colour = 0; colour < 3; ++colour)
      for (u32 i = 0; i <= 832; ++i) {
        const u64 word = registers.get(0x7D000 + 4 * (i == 832 ? 3 * 416 + colour : 416 * colour + i / 2));
        entries.push_back(static_cast<float>(word >> 16 * (i % 2) & 0xFFFF) / kOne);
      }
    encoding_.emplace(std::move(entries), kEncodingKnots);
  }
  // The upper and the lower bytes of the entries are stored in separate tables.
  for (u32 polarity = 0; polarity < 2; ++polarity) {
    std::vector<float> entries;
    for (u32 colour = 0; colour < 3; ++colour)
      for (u32 i = 0; i <= 256; ++i) {
        const u32 curve = 3 * polarity + colour;
        const u64 offset = 4 * (i == 256 ? 384 + curve : 64 * curve + i / 4);
        const auto part = [&](u64 table) { return registers.get(table + offset) >> 8 * (i % 4) & 0xFF; };
        entries.push_back(static_cast<float>(part(0x7E38C) << 8 | part(0x7EFBC)) / kOne);
      }
    panel_[polarity] = {std::move(entries), kPanelCurveKnots};
  }
}

u32 ColourStages::panel_pixel(const Light& light, u32 x, u32 y) const {
  Light colour = light;
  if (matrix_) colour = (*matrix_)(colour);
  if (gamma_) colour = (*gamma_)(colour);
  if (signal_matrix_) colour = (*signal_matrix_)(colour);
  if (degamma_) colour = (*degamma_)(colour);
  if (white_matrix_) colour = (*white_matrix_)(colour);
  const Light gains = depends_on_position() ? gains_at(x, y) : gains_;
  for (u32 i = 0; i < 3; ++i) colour[i] *= gains[i];
  if (encoding_) {
    colour = (*encoding_)(colour);
    const Light shown[] = {panel_[0](colour), panel_[1](colour)};
    for (u32 i = 0; i < 3; ++i) colour[i] = shown[curve_selection(x, y) >> i & 1][i];
  }
  u32 pixel = 0;
  for (const float value : colour)
    pixel = pixel << 8 | static_cast<u32>(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f);
  return pixel;
}

}  // namespace soc

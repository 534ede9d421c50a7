#include "soc/display/subpixel_correction.h"

#include <algorithm>

namespace soc {
namespace {
constexpr float kMaxSubpixelLevel = 0x3FFF, kMaxGrey = 255;
constexpr u32 kBrightnessLevelCount = 11;
constexpr PanelCorrectionMap::RegisterOffsets kMapRegisters{.format = 0x98068,
                                                            .geometry = 0x98074,
                                                            .entries = 0x980B0,
                                                            .entries_size = 0x980BC,
                                                            .data = 0x98080,
                                                            .data_size = 0x9808C,
                                                            .part = 0x98108};
}  // namespace

float SubpixelCorrection::Curve::operator()(float input) const {
  constexpr float kOne = 0x1p28f;
  u32 i = kNodeCount - 2;
  while (i > 0 && inputs[i] > input) --i;
  return outputs[i] + (outputs[i + 1] - outputs[i]) * std::min((input - inputs[i]) * slopes[i] / kOne, 1.0f);
}

SubpixelCorrection::Colour SubpixelCorrection::colour(const RegisterStorage& registers, u32 brightness,
                                                      u32 index) {
  const u32 table = 3 * brightness + index;
  const auto read = [&](std::span<float> values, u64 offset) {
    for (float& value : values) {
      value = static_cast<float>(registers.get(offset));
      offset += 4;
    }
  };
  const auto inner = [](std::array<float, kNodeCount>& nodes) {
    return std::span(nodes).subspan(1, kNodeCount - 2);
  };
  Curve drive{}, grey{};
  drive.inputs.back() = grey.inputs.back() = kMaxSubpixelLevel;  // the first input of both curves is 0
  read(inner(drive.inputs), 0x9A000 + 60 * table);
  read(drive.slopes, 0x9B080 + 64 * table);
  read(std::span(drive.outputs).first(kNodeCount - 1), 0x9A7BC + 64 * table);
  read(std::span(drive.outputs).last(1), 0x9AFFC + 4 * table);
  read(inner(grey.inputs), 0x9B8C0 + 60 * table);
  read(grey.slopes, 0x9C940 + 64 * table);
  read(std::span(grey.outputs).first(kNodeCount - 1), 0x9C07C + 64 * table);
  read(std::span(grey.outputs).last(1), 0x9C8BC + 4 * table);
  Colour colour{.drive = {}, .grey = grey};
  for (u32 i = 0; i < colour.drive.size(); ++i)
    colour.drive[i] = drive(static_cast<float>(i) * kMaxSubpixelLevel / kMaxGrey);
  return colour;
}

SubpixelCorrection::SubpixelCorrection(const PanelCorrectionMap::Source& source) {
  constexpr u32 kSampleBits = 8;
  const auto code = [&](u32 i) { return static_cast<float>(source.registers.get(0x98014 + 4 * i)); };
  const float brightness = static_cast<float>(source.registers.get(0x98010));
  u32 dark = 0;
  while (dark + 2 < kBrightnessLevelCount && code(dark + 1) <= brightness) ++dark;
  if (const float width = code(dark + 1) - code(dark); width > 0)
    place_ = std::clamp((brightness - code(dark)) / width, 0.0f, 1.0f);
  for (u32 i = 0; i < 3; ++i) {
    dark_[i] = colour(source.registers, dark, i);
    bright_[i] = colour(source.registers, dark + 1, i);
    deviations_.emplace_back(source, kMapRegisters, i, kSampleBits);
  }
}

u32 SubpixelCorrection::correct_pixel(u32 pixel, u32 x, u32 y) const {
  constexpr float kNone = 128;
  u32 corrected = 0;
  for (u32 i = 0; i < 3; ++i) {
    const u32 value = pixel >> (16 - 8 * i) & 0xFF;
    const float deviation = deviations_[i].at(x, y) - kNone;
    const auto grey = [&](const Colour& colour) {
      return colour.grey(std::clamp(colour.drive[value] + deviation, 0.0f, kMaxSubpixelLevel));
    };
    const float dark = grey(dark_[i]);
    const float now = dark + (grey(bright_[i]) - dark) * place_;
    corrected = corrected << 8 | static_cast<u32>(now / kMaxSubpixelLevel * kMaxGrey + 0.5f);
  }
  return corrected;
}

}  // namespace soc

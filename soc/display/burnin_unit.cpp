#include "soc/display/burnin_unit.h"

#include <algorithm>
#include <cmath>

namespace soc {
namespace {
constexpr PanelCorrectionMap::RegisterOffsets kMapRegisters{.format = 0x9'011C,
                                                            .geometry = 0x9'0128,
                                                            .entries = 0x9'0140,
                                                            .entries_size = 0x9'014C,
                                                            .data = 0x9'0170,
                                                            .data_size = 0x9'017C,
                                                            .part = 0x9'0ED0};

// Returns the value of a table at `position`, which may be between two entries.
float interpolate(const auto& value_of, float position, u32 last) {
  const u32 index = std::min(static_cast<u32>(position), last - 1);
  const float low = static_cast<float>(value_of(index)), high = static_cast<float>(value_of(index + 1));
  return low + (std::min(position, static_cast<float>(last)) - static_cast<float>(index)) * (high - low);
}

}  // namespace

void BurnInUnit::apply(Image<Light>& picture, const PanelRegion& part, bool is_partial) const {
  for (u32 colour = 0; colour < 3; ++colour) {
    if (control() & 1) compensate(colour, picture, part, is_partial);
    if (control() & 2) count(colour, picture);
  }
}

void BurnInUnit::erase_previous_wear(u32 row, u32 rows) const {
  if (!(control() & 2)) return;
  for (u32 colour = 0; colour < 3; ++colour) {
    const auto old = wear_buffer(colour);
    std::ranges::fill(old.subspan(old.size() / rows * row, old.size() / rows), std::byte{});
  }
}

void BurnInUnit::compensate(u32 colour, Image<Light>& picture, const PanelRegion& part,
                            bool is_partial) const {
  const u32 format = word(0x9'011C + 4 * colour), sample_bits = format >> 9 & 15,
            fraction_bits = format >> 13;
  const PanelCorrectionMap map({registers_, core_, is_partial}, kMapRegisters, colour, sample_bits);
  const float one = std::ldexp(1.0f, static_cast<int>(sample_bits + fraction_bits));
  const float rest = std::ldexp(static_cast<float>(word(0x9'010C + 4 * colour)), -24);
  const float level = std::ldexp(static_cast<float>(word(0x9'0108)), -18);
  const float range = static_cast<float>(1u << word(0x9'0118));
  const auto exposure = [&](u32 i) { return word(0x9'1000 + 0x204 * colour + 4 * i); };
  std::array<float, 129> table;
  for (u32 i = 0; i < table.size(); ++i) table[i] = std::ldexp(static_cast<float>(exposure(i)), -18);
  for (u32 y = part.top; y < part.top + part.height; ++y)
    for (u32 x = part.left; x < part.left + part.width; ++x) {
      float& light = picture.at(x, y)[colour];
      const float factor = interpolate([&](u32 k) { return table[k]; }, light * level / range * 128, 128);
      light *= rest * (1 + map.at(x, y) / one * factor);
    }
}

void BurnInUnit::count(u32 colour, const Image<Light>& picture) const {
  const float level = std::ldexp(static_cast<float>(word(0x9'0818)), -18);
  const float range = static_cast<float>(1u << word(0x9'082C));
  std::array<float, 65> table;
  for (u32 i = 0; i < table.size(); ++i)
    table[i] = static_cast<float>(word(0x9'269C + 0x104 * colour + 4 * i));
  // The hardware has a temperature for each corner. The model uses that of the first corner for the whole panel.
  const auto heat_at = [&](u32 k) { return word(0x9'2510 + 0x84 * colour + 4 * k); };
  const float heat = interpolate(heat_at, static_cast<float>(word(0x9'2000)) / 8, 32);
  const auto to = wear_buffer(colour);
  float before = -1;
  std::byte wear{};
  for (std::size_t i = 0; i < std::min(picture.pixels.size(), to.size()); ++i) {
    if (const float light = picture.pixels[i][colour]; light != before) {
      const float position = light * level / range * 64;
      const float worn = interpolate([&](u32 k) { return table[k]; }, position, 64) * heat / 32;
      wear = static_cast<std::byte>(std::min(worn + 0.5f, 255.0f));
      before = light;
    }
    to[i] = wear;
  }
}

}  // namespace soc

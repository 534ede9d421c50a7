#include "soc/display/burnin_unit.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "soc/display/coded_map.h"

namespace soc {
namespace {

// Of a table of points, the value between two of them.
float between(const auto& value_of, float place, u32 last) {
  const u32 index = std::min(static_cast<u32>(place), last - 1);
  const float low = static_cast<float>(value_of(index)), high = static_cast<float>(value_of(index + 1));
  return low + (std::min(place, static_cast<float>(last)) - static_cast<float>(index)) * (high - low);
}

}  // namespace

void BurnInUnit::pass(Image<Light>& picture) const {
  for (u32 colour = 0; colour < 3; ++colour) {
    if (control() & 1) compensate(colour, picture);
    if (control() & 2) count(colour, picture);
  }
}

std::vector<float> BurnInUnit::gains(u32 colour, u32 width, u32 height) const {
  const u32 format = word(0x9'011C + 4 * colour), sample_bits = format >> 9 & 15,
            fraction_bits = format >> 13;
  if (format & 15) throw std::runtime_error("the burn-in unit's model does not know coarse maps");
  const auto entries = core_.memory(word(0x9'0140 + 4 * colour), word(0x9'014C + 4 * colour));
  const auto data = core_.memory(word(0x9'0170 + 4 * colour), word(0x9'017C + 4 * colour));
  std::vector<float> gains;
  for (const u32 value : read_coded_map({entries, data, sample_bits}, width, height))
    gains.push_back(std::ldexp(static_cast<float>(value), -static_cast<int>(sample_bits + fraction_bits)));
  return gains;
}

void BurnInUnit::compensate(u32 colour, Image<Light>& picture) const {
  const std::vector<float> map = gains(colour, picture.width, picture.height);
  const float rest = std::ldexp(static_cast<float>(word(0x9'010C + 4 * colour)), -24);
  const float level = std::ldexp(static_cast<float>(word(0x9'0108)), -18);
  const float range = static_cast<float>(1u << word(0x9'0118));
  const auto exposure = [&](u32 i) { return word(0x9'1000 + 0x204 * colour + 4 * i); };
  std::array<float, 129> table;
  for (u32 i = 0; i < table.size(); ++i) table[i] = std::ldexp(static_cast<float>(exposure(i)), -18);
  for (std::size_t i = 0; i < map.size(); ++i) {
    float& light = picture.pixels[i][colour];
    const float factor = between([&](u32 k) { return table[k]; }, light * level / range * 128, 128);
    light *= rest * (1 + map[i] * factor);
  }
}

void BurnInUnit::count(u32 colour, const Image<Light>& picture) const {
  const float level = std::ldexp(static_cast<float>(word(0x9'0818)), -18);
  const float range = static_cast<float>(1u << word(0x9'082C));
  std::array<float, 65> table;
  for (u32 i = 0; i < table.size(); ++i)
    table[i] = static_cast<float>(word(0x9'269C + 0x104 * colour + 4 * i));
  // All of the panel is as warm as its first corner.
  const auto heat_at = [&](u32 k) { return word(0x9'2510 + 0x84 * colour + 4 * k); };
  const float heat = between(heat_at, static_cast<float>(word(0x9'2000)) / 8, 32);
  const auto to = core_.memory(word(0x9'0830 + 4 * colour), word(0x9'083C + 4 * colour));
  float before = -1;
  std::byte wear{};
  for (std::size_t i = 0; i < std::min(picture.pixels.size(), to.size()); ++i) {
    if (const float light = picture.pixels[i][colour]; light != before) {
      const float place = light * level / range * 64;
      const float worn = between([&](u32 k) { return table[k]; }, place, 64) * heat / 32;
      wear = static_cast<std::byte>(std::min(worn + 0.5f, 255.0f));
      before = light;
    }
    to[i] = wear;
  }
}

}  // namespace soc

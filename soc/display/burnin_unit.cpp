#include "soc/display/burnin_unit.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>

namespace soc {
namespace {

constexpr u32 kRun = 128;

class Bits {
 public:
  explicit Bits(std::span<const std::byte> bytes) : bytes_(bytes) {}
  u32 next(u32 count) {
    u32 value = 0;
    for (; count > 0; --count, ++place_) {
      if (place_ / 8 >= bytes_.size()) throw std::runtime_error("a compensation map leads out of its memory");
      value = value << 1 | (static_cast<u32>(bytes_[place_ / 8]) >> (7 - place_ % 8) & 1);
    }
    return value;
  }

 private:
  std::span<const std::byte> bytes_;
  std::size_t place_ = 0;
};

void read_run(Bits bits, bool is_coded, u32 sample_bits, std::span<u32, kRun> values) {
  if (!is_coded) {
    for (u32& value : values) value = bits.next(sample_bits);
    return;
  }
  std::vector<u32> codes;
  bool is_count = false;
  while (codes.size() < kRun) {
    const u32 width = bits.next(sample_bits <= 8 ? 3 : 4) + 2;
    for (u32 i = 0; i < 4 && codes.size() < kRun; ++i) {
      const u32 token = bits.next(width);
      if (is_count)
        codes.resize(codes.size() + 6 + 4 * token);
      else if (token != 1)
        codes.push_back(token);
      is_count = !is_count && token == 1;
    }
  }
  u32 value = 1u << (sample_bits - 1);
  for (u32 i = 0; i < kRun; ++i) values[i] = value += codes[i] & 1 ? -(codes[i] / 2) : codes[i] / 2;
}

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
  const u32 runs = (width + kRun - 1) / kRun;
  for (u32 run = 0; run < runs * height; ++run) {
    u32 entry;
    std::memcpy(&entry, &entries[4 * run], sizeof entry);
    std::array<u32, kRun> values;
    read_run(Bits(data.subspan(entry & 0xFFF'FFFF)), entry >> 28, sample_bits, values);
    const u32 count = run % runs == runs - 1 ? width - (runs - 1) * kRun : kRun;
    for (u32 i = 0; i < count; ++i)
      gains.push_back(
          std::ldexp(static_cast<float>(values[i]), -static_cast<int>(sample_bits + fraction_bits)));
  }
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

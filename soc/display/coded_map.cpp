#include "soc/display/coded_map.h"

#include <array>
#include <cstring>
#include <stdexcept>

namespace soc {
namespace {
constexpr u32 kSamplesPerRun = 128;

class BitReader {
 public:
  explicit BitReader(std::span<const std::byte> bytes) : bytes_(bytes) {}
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

void read_run(BitReader bits, bool is_coded, u32 sample_bits, std::span<u32, kSamplesPerRun> values) {
  if (!is_coded) {
    for (u32& value : values) value = bits.next(sample_bits);
    return;
  }
  std::vector<u32> codes;
  bool is_count = false;
  while (codes.size() < kSamplesPerRun) {
    const u32 width = bits.next(sample_bits <= 8 ? 3 : 4) + 2;
    for (u32 i = 0; i < 4 && codes.size() < kSamplesPerRun; ++i) {
      const u32 token = bits.next(width);
      if (is_count)
        codes.resize(codes.size() + 6 + 4 * token);
      else if (token != 1)
        codes.push_back(token);
      is_count = !is_count && token == 1;
    }
  }
  u32 value = 1u << (sample_bits - 1);
  // A code is twice the difference from the previous value. Odd codes mean negative differences.
  for (u32 i = 0; i < kSamplesPerRun; ++i) {
    const u32 difference = codes[i] / 2;
    value += codes[i] & 1 ? -difference : difference;
    values[i] = value;
  }
}
}  // namespace

std::vector<u32> decode_correction_map(const EncodedCorrectionMap& map, u32 width, u32 height) {
  std::vector<u32> samples;
  const u32 runs = (width + kSamplesPerRun - 1) / kSamplesPerRun;
  for (u32 run = 0; run < runs * height; ++run) {
    u32 entry;
    std::memcpy(&entry, &map.entries[4 * run], sizeof entry);
    std::array<u32, kSamplesPerRun> values;
    read_run(BitReader(map.data.subspan(entry & 0xFFF'FFFF)), entry >> 28, map.sample_bits, values);
    const u32 count = run % runs == runs - 1 ? width - (runs - 1) * kSamplesPerRun : kSamplesPerRun;
    samples.insert(samples.end(), values.begin(), values.begin() + count);
  }
  return samples;
}

}  // namespace soc

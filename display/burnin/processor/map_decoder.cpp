#include "display/burnin/processor/map_decoder.h"

#include <algorithm>

namespace {
// Reads the bits of a map. Returns zeros after the end of the data, and sets `failed`.
class BitReader {
 public:
  explicit BitReader(std::span<const u8> bytes) : bytes_(bytes) {}

  u32 read(u32 bits) {
    for (; waiting_bits_ < bits; waiting_bits_ += 8) waiting_ = waiting_ << 8 | next();
    waiting_bits_ -= bits;
    return static_cast<u32>(waiting_ >> waiting_bits_) & ((1u << bits) - 1);
  }
  bool failed() const { return failed_; }

 private:
  u8 next() {
    if (bytes_.empty()) {
      failed_ = true;
      return 0;
    }
    const u8 byte = bytes_.front();
    bytes_ = bytes_.subspan(1);
    return byte;
  }

  std::span<const u8> bytes_;
  u64 waiting_ = 0;
  u32 waiting_bits_ = 0;
  bool failed_ = false;
};

bool read_codes(const BicMapFormat& format, BitReader& bits, BicSampleRun& codes) {
  codes = {};
  bool counts_zeros = false;
  for (u32 known = 0; known < codes.size();) {
    const u32 width = bits.read(format.group_header_bits()) + BicMapFormat::kMinTokenBits;
    for (u32 i = 0; i < 4 && known < codes.size(); ++i) {
      const u32 token = bits.read(width);
      if (bits.failed()) return false;
      if (counts_zeros) {
        known += 4 * token + BicMapFormat::kMinZeroRun;
        counts_zeros = false;
      } else if (token == BicMapFormat::kZeroRun) {
        counts_zeros = true;
      } else {
        codes[known++] = static_cast<u16>(token);
      }
    }
    if (known > codes.size()) return false;
  }
  return true;
}
}  // namespace

bool decode_bic_map_run(const BicMapFormat& format, u32 entry, std::span<const u8> data,
                        BicSampleRun& values) {
  const BicMapEntry place{entry};
  BitReader bits(data.subspan(std::min<std::size_t>(place.offset, data.size())));
  if (place.lines == 0) {
    for (u16& value : values) value = static_cast<u16>(bits.read(format.sample_bits));
    return !bits.failed();
  }
  if (!read_codes(format, bits, values)) return false;
  u32 value = format.first_predictor();
  for (u16& code : values) {
    value = code & 1 ? value - (code - 1u) / 2 : value + code / 2u;
    if (value >> format.sample_bits) return false;
    code = static_cast<u16>(value);
  }
  return true;
}

#include "display/library/inflate.h"

#include <algorithm>
#include <array>
#include <memory>

namespace {
constexpr u32 kNoSymbol = ~0u;

// A Huffman code. Code words of the same length are consecutive numbers, in the order of their symbols.
struct PrefixCode {
  static constexpr u32 kMaxLength = 15;

  void build_code(std::span<const u8> lengths) {
    counts = {};
    for (const u8 length : lengths) ++counts[length];
    std::array<u16, kMaxLength + 1> places{};
    for (u32 i = 1; i < kMaxLength; ++i) places[i + 1] = static_cast<u16>(places[i] + counts[i]);
    for (u32 symbol = 0; symbol < lengths.size(); ++symbol)
      if (lengths[symbol]) symbols[places[lengths[symbol]]++] = static_cast<u16>(symbol);
  }

  std::array<u16, kMaxLength + 1> counts{};
  std::array<u16, 288> symbols{};
};

class Inflater {
 public:
  Inflater(std::span<const u8> data, std::size_t size) : data_(data), size_(size) { result.reserve(size); }

  bool run() {
    bool is_last = false;
    while (!is_last) {
      is_last = read_bits(1);
      if (!read_block(read_bits(2)) || failed_) return false;
    }
    return result.size() == size_;
  }

  std::vector<u8> result;

 private:
  enum BlockKind : u32 { kStored, kFixedCodes, kDynamicCodes };

  // Returns the next `count` bits of the data. After the end of the data, returns zeros and sets `failed_`.
  u32 read_bits(u32 count) {
    for (; held_ < count; held_ += 8) {
      failed_ |= place_ >= data_.size();
      waiting_ |= u32{failed_ ? u8{} : data_[place_++]} << held_;
    }
    const u32 value = waiting_ & ((1u << count) - 1);
    waiting_ >>= count;
    held_ -= count;
    return value;
  }

  u32 read_symbol(const PrefixCode& code) {
    // `value`: distance from the first code word of this length; `place`: index of the first code word's symbol.
    u32 value = 0, place = 0;
    for (u32 length = 1; length <= PrefixCode::kMaxLength; ++length) {
      value = value << 1 | read_bits(1);
      const u32 count = code.counts[length];
      if (value < count) return code.symbols[place + value];
      value -= count;
      place += count;
    }
    failed_ = true;
    return kNoSymbol;
  }

  // Reads the length or the distance of a repeated sequence. Both are stored as a range and an offset. After each
  // `group` of ranges, the width of the ranges doubles.
  u32 read_length_or_distance(u32 range, u32 group) {
    if (range < 2 * group) return range;
    const u32 extra = range / group - 1;
    return ((group + range % group) << extra) + read_bits(extra);
  }

  bool read_block(u32 kind) {
    switch (kind) {
      case kStored: return copy_stored_block();
      case kFixedCodes: use_fixed_codes(); return expand_block();
      case kDynamicCodes: return read_codes() && expand_block();
      default: return false;
    }
  }

  bool copy_stored_block() {
    waiting_ = held_ = 0;  // uncompressed data begins at a byte boundary
    const u32 length = read_bits(16), inverse = read_bits(16);
    if (failed_ || length != (inverse ^ 0xFFFF) || length > data_.size() - place_ ||
        length > size_ - result.size())
      return false;
    const auto from = data_.subspan(place_, length);
    result.insert(result.end(), from.begin(), from.end());
    place_ += length;
    return true;
  }

  void use_fixed_codes() {
    std::array<u8, 288> lengths;
    std::ranges::fill(lengths, 8);
    std::fill(&lengths[144], &lengths[256], 9);
    std::fill(&lengths[256], &lengths[280], 7);
    literals_.build_code(lengths);
    std::ranges::fill(lengths, 5);
    distances_.build_code(std::span(lengths).first(30));
  }

  bool read_codes() {
    constexpr u8 kOrder[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
    enum : u32 { kRepeatPrevious = 16, kShortZeroRun, kLongZeroRun };
    const u32 literals = read_bits(5) + 257, all = literals + read_bits(5) + 1, count = read_bits(4) + 4;
    std::array<u8, 320> lengths{};
    for (u32 i = 0; i < count; ++i) lengths[kOrder[i]] = static_cast<u8>(read_bits(3));
    literals_.build_code(std::span(lengths).first(std::size(kOrder)));
    for (u32 i = 0; i < all;) {
      const u32 next = read_symbol(literals_);
      if (failed_ || (next == kRepeatPrevious && i == 0)) return false;
      u8 length = 0;
      u32 times;
      switch (next) {
        case kRepeatPrevious:
          length = lengths[i - 1];
          times = 3 + read_bits(2);
          break;
        case kShortZeroRun: times = 3 + read_bits(3); break;
        case kLongZeroRun: times = 11 + read_bits(7); break;
        default:
          length = static_cast<u8>(next);
          times = 1;
          break;
      }
      if (times > all - i) return false;
      std::fill_n(&lengths[i], times, length);
      i += times;
    }
    literals_.build_code(std::span(lengths).first(literals));
    distances_.build_code(std::span(lengths).subspan(literals, all - literals));
    return true;
  }

  bool expand_block() {
    constexpr u32 kEnd = 256, kMaxLength = 28;
    for (;;) {
      const u32 next = read_symbol(literals_);
      if (failed_) return false;
      if (next == kEnd) return true;
      if (next < kEnd) {
        if (result.size() == size_) return false;
        result.push_back(static_cast<u8>(next));
        continue;
      }
      const u32 range = next - kEnd - 1;
      const u32 length = range == kMaxLength ? 258 : 3 + read_length_or_distance(range, 4);
      const u32 distance = 1 + read_length_or_distance(read_symbol(distances_) & 31, 2);
      if (failed_ || distance > result.size() || length > size_ - result.size()) return false;
      for (u32 i = 0; i < length; ++i) result.push_back(result[result.size() - distance]);
    }
  }

  const std::span<const u8> data_;
  const std::size_t size_;
  std::size_t place_ = 0;
  u32 waiting_ = 0, held_ = 0;  // the bits that were read but not used yet, and their number
  bool failed_ = false;
  PrefixCode literals_, distances_;
};
}  // namespace

std::vector<u8> inflate(std::span<const u8> data, std::size_t size) {
  const auto inflater = std::make_unique<Inflater>(data, size);  // too large for the stack of a worker thread
  return inflater->run() ? std::move(inflater->result) : std::vector<u8>{};
}

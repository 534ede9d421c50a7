#include "display/blocks/colour/calibration_stream.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "display/library/log.h"

namespace GXV {
namespace {
constexpr u32 kStreamMagic = 0x4D47;

// Reads bits, the lowest one first. `take` refills the buffer, so that 32 bits are available for the next call.
class BitReader {
 public:
  explicit BitReader(std::span<const u8> bytes) : rest_(bytes.subspan(8)) {
    std::memcpy(&bits_, bytes.data(), sizeof bits_);
  }

  u32 peek(u32 count) const { return static_cast<u32>(bits_ & ((u64{1} << count) - 1)); }
  u32 take(u32 count) {
    const u32 value = peek(count);
    bits_ >>= count;
    available_ -= count;
    if (available_ < 32) refill();
    return value;
  }
  bool failed() const { return failed_; }

 private:
  void refill() {
    u32 next = 0;
    if (rest_.size() < sizeof next) {
      failed_ = true;
    } else {
      std::memcpy(&next, rest_.data(), sizeof next);
      rest_ = rest_.subspan(sizeof next);
    }
    bits_ |= u64{next} << available_;
    available_ += 32;
  }

  std::span<const u8> rest_;
  u64 bits_;
  u32 available_ = 64;
  bool failed_ = false;
};

// A branch of the code tree: its depth and its symbols
struct HuffmanBranch {
  int depth;
  std::vector<u32> symbols;
};
}  // namespace

// Assigns codes to the code lengths in the same way as the encoder does: partially sorts the branches, then joins them,
// beginning with the deepest ones.
bool HuffmanDecoder::build_table(const std::array<int, kSymbolCount>& lengths, Table& table) {
  std::array<HuffmanBranch, kSymbolCount> branches;
  for (u32 i = 0; i < kSymbolCount; ++i) branches[i] = {lengths[i], {i}};
  std::array<u32, kSymbolCount> codes{};
  for (u32 last = kSymbolCount - 1; last > 0; --last) {
    for (u32 i = 0; i + 2 <= last; ++i) {
      const int depth = branches[i].depth, next = branches[i + 1].depth, second = branches[i + 2].depth;
      if (depth > second && next > second)
        std::swap(branches[i], branches[i + 2]);
      else if (depth > next)
        std::swap(branches[i], branches[i + 1]);
    }
    HuffmanBranch &zero = branches[last - 1], &one = branches[last];
    const int joint = std::min(zero.depth, one.depth) - 1;
    for (const u32 symbol : zero.symbols) codes[symbol] <<= zero.depth - joint;
    for (const u32 symbol : one.symbols) codes[symbol] = (codes[symbol] << (one.depth - joint)) + 1;
    zero.symbols.insert(zero.symbols.end(), one.symbols.begin(), one.symbols.end());
    zero.depth = joint;
  }
  for (u32 symbol = 0; symbol < kSymbolCount; ++symbol) {
    const u32 length = static_cast<u32>(lengths[symbol]);
    for (u32 rest = 0; rest < 1u << (kMaxCodeLength - length); ++rest) {
      const u32 index = codes[symbol] + (rest << length);
      if (index >= table.size()) return false;
      table[index] = {static_cast<u8>(symbol), static_cast<u8>(length)};
    }
  }
  return std::ranges::all_of(table, [](Code code) { return code.length != 0; });
}

bool HuffmanDecoder::decompress(std::span<const u8> stream, PanelResponseCurves& curves) {
  constexpr u32 kPlainRows = 3, kEscape = 7, kNoChange = 3, kValueBits = 15;
  u32 magic;
  if (stream.size() >= sizeof magic) {
    std::memcpy(&magic, stream.data(), sizeof magic);
    if (magic != kStreamMagic) {
      log_error("%s: decode read wrong magic number %x\n", __func__, magic);
      return false;
    }
  }
  if (stream.size() < sizeof magic + sizeof(u64)) {
    log_error("%s: Decode read beyond input\n", __func__);
    return false;
  }
  BitReader reader(stream.subspan(sizeof magic));
  for (u32 row = 0; row < kPlainRows; ++row) {
    const u32 width = reader.take(4);
    for (auto& curve : curves) curve[row] = static_cast<u16>(reader.take(width));
  }
  std::array<int, kSymbolCount> lengths;
  for (int& length : lengths) length = static_cast<int>(reader.take(3)) + 1;
  Table table{};
  if (!reader.failed() && !build_table(lengths, table)) return false;

  for (u32 row = kPlainRows; row < kPanelCurveEntryCount && !reader.failed(); ++row)
    for (auto& curve : curves) {
      const Code code = table[reader.peek(kMaxCodeLength)];
      reader.take(code.length);
      const u32 expected = 2 * curve[row - 1] - curve[row - 2];
      curve[row] = static_cast<u16>(code.symbol == kEscape ? reader.take(kValueBits)
                                                           : expected + code.symbol - kNoChange);
    }
  if (reader.failed()) log_error("%s: Decode read beyond input\n", __func__);
  return !reader.failed();
}

}  // namespace GXV

#include "host/display/panel_calibration.h"

namespace host {
namespace {
class BitWriter {
 public:
  void add(u64 value, u32 count) {
    for (u32 i = 0; i < count; ++i, ++bits_) {
      if (bits_ % 8 == 0) bytes.push_back(0);
      bytes.back() |= static_cast<u8>((value >> i & 1) << bits_ % 8);
    }
  }
  std::vector<u8> bytes;

 private:
  u32 bits_ = 0;
};
}  // namespace

std::vector<u8> pack_curves(const PanelResponseCurves& curves, std::span<const HuffmanCode, 8> codes) {
  constexpr u32 kMagic = 0x4D47, kValueBits = 15, kPlainRows = 3;
  BitWriter stream;
  stream.add(kMagic, 32);
  for (u32 row = 0; row < kPlainRows; ++row) {
    stream.add(kValueBits, 4);
    for (const auto& curve : curves) stream.add(curve[row], kValueBits);
  }
  for (const HuffmanCode& code : codes) stream.add(code.length - 1, 3);
  for (u32 row = kPlainRows; row < kPanelCurveEntryCount; ++row)
    for (const auto& curve : curves) {
      const int step = curve[row] - (2 * curve[row - 1] - curve[row - 2]);
      const bool is_near = step >= -3 && step <= 3;
      for (const char bit : codes[static_cast<u32>(is_near ? step + 3 : 7)].bits) stream.add(bit == '1', 1);
      if (!is_near) stream.add(curve[row], kValueBits);
    }
  stream.add(0, 64);  // padding, because the reader may read 64 bits beyond the end
  return stream.bytes;
}

std::vector<u8> panel_calibration(const PanelResponseCurves& curves) {
  constexpr u8 kVersion = 2;
  std::vector<u8> bytes{0, kVersion, 0, 0};
  const std::vector<u8> stream = pack_curves(curves);
  bytes.insert(bytes.end(), stream.begin(), stream.end());
  return bytes;
}

}  // namespace host

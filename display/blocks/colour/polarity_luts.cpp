#include "display/blocks/colour/polarity_luts.h"

namespace GXV {
namespace {
constexpr u32 kLastEntryIndex = kPanelCurveEntryCount - 1;
constexpr u32 kLowByteTableWordCount = PolarityLuts::kSetCount * PolarityLuts::kTableWordCount;

constexpr u32 high_bits_mask(u32 entry) { return entry == kLastEntryIndex ? 0x7F : 0x3F; }
}  // namespace

// Returns the position of an entry. Four entries share a word. The last entries of all curves are stored after the
// table.
PolarityLuts::BytePosition PolarityLuts::position(u32 set, u32 polarity, u32 channel, u32 entry) {
  constexpr u32 kCurve = 64, kCurves = 3, kLastEntries = kPolarityCount * kCurves * kCurve;
  const u32 curve = polarity * kCurves + channel;
  if (entry == kLastEntryIndex) return {set * kTableWordCount + kLastEntries + curve, 0};
  return {set * kTableWordCount + curve * kCurve + entry / 4, 8 * (entry % 4)};
}

void PolarityLuts::set(u32 set, u32 polarity, const PanelResponseCurves& curves) {
  for (u32 channel = 0; channel < curves.size(); ++channel)
    for (u32 entry = 0; entry < kPanelCurveEntryCount; ++entry) {
      const auto [word, shift] = position(set, polarity, channel, entry);
      const auto put = [shift = shift](u32& table, u32 byte) {
        table = (table & ~(0xFFu << shift)) | byte << shift;
      };
      const u32 value = curves[channel][entry];
      put(words_[word], value >> 8 & high_bits_mask(entry));
      put(words_[kLowByteTableWordCount + word], value & 0xFF);
    }
}

void PolarityLuts::get(u32 set, u32 polarity, PanelResponseCurves& curves) const {
  for (u32 channel = 0; channel < curves.size(); ++channel)
    for (u32 entry = 0; entry < kPanelCurveEntryCount; ++entry) {
      const auto [word, shift] = position(set, polarity, channel, entry);
      const u32 high = words_[word] >> shift & high_bits_mask(entry),
                low = words_[kLowByteTableWordCount + word] >> shift & 0xFF;
      curves[channel][entry] = static_cast<u16>(high << 8 | low);
    }
}

void PolarityLuts::set_all_curves(const PanelResponseCurves& curves) {
  for (u32 set = 0; set < kSetCount; ++set)
    for (u32 polarity = 0; polarity < kPolarityCount; ++polarity) this->set(set, polarity, curves);
}

void set_identity_curves(PanelResponseCurves& curves) {
  for (auto& curve : curves)
    for (u32 entry = 0; entry < kPanelCurveEntryCount; ++entry) curve[entry] = static_cast<u16>(64 * entry);
}

}  // namespace GXV

#include "display/av/elements/colour.h"

#include <algorithm>
#include <cstring>

#include "display/av/base/dictionary.h"

namespace {
constexpr u32 kColourScoreFactor = 1000, kUnconvertedModeBonus = 999;

bool are_equal(const ZLKObject* a, const ZLKObject* b) { return a == b || (a && b && a->isEqualTo(*b)); }
bool are_equal(const ColourRecord& a, const ColourRecord& b) { return std::memcmp(&a, &b, sizeof a) == 0; }
}  // namespace

u32 colour_score(const ColourRecord& colour) {
  constexpr struct {
    u32 bits, score;
  } kDepthScores[] = {{6, 0}, {8, 200}, {10, 400}, {12, 600}, {14, 200}, {16, 800}};
  constexpr u8 kEncodingScores[] = {40, 0, 20, 30, 100, 90, 10, 10, 60, 50, 50, 70, 80};
  constexpr u8 kColorimetryScores[] = {1, 2, 5, 5, 3, 4, 7, 7, 0, 7, 2, 8, 8, 4, 6, 6};
  constexpr u32 kOtherDepth = 200;

  const auto* const depth = std::ranges::find(kDepthScores, colour.depth, [](auto& row) { return row.bits; });
  u32 score = depth == std::end(kDepthScores) ? kOtherDepth : depth->score;
  if (colour.encoding < std::size(kEncodingScores)) score += kEncodingScores[colour.encoding];
  if (colour.colorimetry < std::size(kColorimetryScores)) score += kColorimetryScores[colour.colorimetry];
  return score;
}

PYXAVVideoColorElement::PYXAVVideoColorElement(const ColourRecord& record, u32 standard,
                                               Characteristics characteristics)
    : record_(record), standard_(standard), characteristics_(std::move(characteristics)) {
  set_score(colour_score(record) * kColourScoreFactor + kUnconvertedModeBonus);
}

// Sets `element`, the colour mode to which the link converts this one for the display. The score of this mode then
// depends mainly on the score of `element`. The quality of this mode itself only decides between modes whose conversion
// results have equal scores.
void PYXAVVideoColorElement::setDownstream(Ref<PYXAVVideoColorElement> element) {
  downstream_ = element.get() == this ? nullptr : std::move(element);
  const u32 own = colour_score(record_);
  set_score(downstream_ && downstream_->isReal() ? own + downstream_->score() - kUnconvertedModeBonus
                                                 : own * kColourScoreFactor + kUnconvertedModeBonus);
}

bool PYXAVVideoColorElement::isEqual(const ZLKObject& object, bool compares_virtual) const {
  const auto* const other = _ZLKDynamicCast<PYXAVVideoColorElement>(&object);
  return other && are_equal(record_, other->record_) && standard_ == other->standard_ &&
         are_equal(characteristics_.chromaticity.get(), other->characteristics_.chromaticity.get()) &&
         are_equal(characteristics_.white_point.get(), other->characteristics_.white_point.get()) &&
         are_equal(downstream_.get(), other->downstream_.get()) &&
         (!compares_virtual || is_virtual() == other->is_virtual());
}

bool PYXAVVideoColorElement::isEquivalent(const PYXAVVideoColorElement& other, bool* replace) const {
  if (!are_equal(record_, other.record_) ||
      !are_equal(characteristics_.chromaticity.get(), other.characteristics_.chromaticity.get()) ||
      !are_equal(characteristics_.white_point.get(), other.characteristics_.white_point.get()) ||
      !are_equal(downstream_.get(), other.downstream_.get()))
    return false;
  if (replace) *replace = (isReal() && !other.isReal()) || standard_ > other.standard_;
  return true;
}

Ref<ZLKDictionary> PYXAVVideoColorElement::copyDictionary() const {
  const auto dictionary = PYXAVElement::copyDictionary();
  ZLKDictionary* const to = dictionary.get();
  const struct {
    const char* key;
    u32 value;
  } numbers[] = {{"ElementType", static_cast<u32>(Type::colour)},
                 {"Depth", record_.depth},
                 {"PixelEncoding", record_.encoding},
                 {"DynamicRange", record_.range},
                 {"EOTF", record_.transfer_function},
                 {"Colorimetry", record_.colorimetry},
                 {"SupportsDSC", supportsDSC()},
                 {"StandardType", standard_}};
  for (const auto& [key, value] : numbers) PYXAV::setDictionaryNumber(to, key, value);
  PYXAV::setDictionaryData(to, "ElementData", &record_, sizeof record_);
  if (downstream_) dictionary->setObject("DownstreamFormat", downstream_->copyDictionary());
  PYXAV::setDictionaryObject(to, "Chromaticity", characteristics_.chromaticity);
  PYXAV::setDictionaryObject(to, "WhitePoint", characteristics_.white_point);
  PYXAV::setDictionaryObject(to, "DisplayLuminance", characteristics_.luminance);
  PYXAV::setDictionaryObject(to, "HDRStaticMetadataTypes", characteristics_.hdr_static_metadata_types);
  return dictionary;
}

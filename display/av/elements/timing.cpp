#include "display/av/elements/timing.h"

#include <cstring>

#include "display/av/base/dictionary.h"
#include "display/av/link/link_dictionary.h"
#include "display/platform/boot_args.h"

u32 aspect_ratio_code(u32 ratio) {
  // Aspect ratios with 16 fractional bits. The last entry stands for larger ratios, which have no code.
  constexpr u32 kRatios[] = {0x6C00,  0x8700,  0x9000,  0x999A,  0xA000,  0xA492,  0xC000,  0xCCCD,  0x10000,
                             0x14000, 0x15555, 0x18E39, 0x1999A, 0x1AAAB, 0x1C71C, 0x1E574, 0x25ED1, 0x3097B};
  constexpr u32 kNone = std::size(kRatios) - 1;
  const auto distance = [&](u32 i) { return ratio > kRatios[i] ? ratio - kRatios[i] : kRatios[i] - ratio; };
  u32 best = kNone;
  for (u32 i = 0; i < std::size(kRatios); ++i)
    if (distance(i) < distance(best)) best = i;
  return best == kNone ? 0 : best + 1;
}

Ref<PYXAVVideoTimingElement> PYXAVVideoTimingElement::initWithData(const TimingRecord& record,
                                                                   const TimingOrigin& origin) {
  const auto& [horizontal, vertical] = record.axes;
  if (!horizontal.active || !vertical.active || !vertical.rate) return nullptr;
  return make<PYXAVVideoTimingElement>(record, origin);
}

PYXAVVideoTimingElement::PYXAVVideoTimingElement(const TimingRecord& record, const TimingOrigin& origin)
    : record_(record), origin_(origin) {
  if (!record_.aspect_ratio) record_.aspect_ratio = aspect_ratio_code(preciseAspectRatio());
}

u32 PYXAVVideoTimingElement::pixelClock(u32* tolerance) const {
  const u32 clock = PYXAV::pixelRate(record_);
  if (tolerance) *tolerance = static_cast<u32>(u64{clock} * 5 / 1000);
  return clock;
}

u64 PYXAVVideoTimingElement::activePixelRate() const {
  const auto& [horizontal, vertical] = record_.axes;
  const u64 rate = ((u64{horizontal.active} * vertical.active * vertical.rate) >> 16) /
                   (u64{horizontal.pixel_repetition} + 1);
  return isInterlaced() ? rate / 2 : rate;
}

u32 PYXAVVideoTimingElement::preciseAspectRatio() const {
  const auto& [horizontal, vertical] = record_.axes;
  if (!vertical.active) return 0;
  return static_cast<u32>((u64{horizontal.active} << 16) / vertical.active /
                          (u64{horizontal.pixel_repetition} + 1));
}

bool PYXAVVideoTimingElement::isFractionalRate() const {
  constexpr u32 kSix = 392'823, kHalf = 0x8000;  // 6000/1001 Hz and 0.5 Hz, with 16 fractional bits
  constexpr s32 kNear = 655;
  const s32 distance = static_cast<s32>((axis(1).rate + kHalf) % kSix) - static_cast<s32>(kHalf);
  return distance > -kNear && distance < kNear;
}

void PYXAVVideoTimingElement::setSplit(bool is_split) {
  record_.flags = is_split ? record_.flags | TimingRecord::kSplitIntoHalves
                           : record_.flags & ~TimingRecord::kSplitIntoHalves;
}
void PYXAVVideoTimingElement::setScanInformation(u32 code) {
  record_.scan = code;
  if (downstream_) downstream_->setScanInformation(code);
}
void PYXAVVideoTimingElement::setPreferred(bool is_preferred, u32 priority) {
  is_preferred_ = is_preferred;
  priority_ = is_preferred ? priority : 0;
  if (downstream_) downstream_->setPreferred(is_preferred, priority);
}
void PYXAVVideoTimingElement::setPromoted(bool is_promoted) {
  is_promoted_ = is_promoted;
  if (downstream_) downstream_->setPromoted(is_promoted);
}
void PYXAVVideoTimingElement::setValidPixelEncodings(u32 mask) {
  encodings_ = mask;
  if (downstream_) downstream_->setValidPixelEncodings(mask);
}
void PYXAVVideoTimingElement::setValidPixelEncoding(u32 encoding, bool is_valid) {
  const u32 bit = 1u << encoding;
  encodings_ = is_valid ? encodings_ | bit : encodings_ & ~bit;
  if (downstream_) downstream_->setValidPixelEncoding(encoding, is_valid);
}

// --- Colour modes of a timing ----------------------------------------------------------------------------------------

namespace {
bool has_id(const ZLKArray& ids, const ZLKObject& element) {
  return ids.containsObject(ZLKNumber(static_cast<const PYXAVVideoColorElement&>(element).id()));
}
// Returns the identifiers of those colour modes in `colours` whose identifiers are also in `ids`.
Ref<ZLKArray> intersect_ids(const ZLKArray& colours, const ZLKArray& ids) {
  const auto kept = ZLKArray::create();
  for (const auto& colour : colours)
    if (has_id(ids, *colour))
      PYXAV::appendNumber64(kept.get(), static_cast<const PYXAVVideoColorElement&>(*colour).id());
  return kept;
}
Ref<ZLKArray> concatenate(const ZLKArray& first, const ZLKArray& second) {
  auto all = ZLKArray::withArray(first);
  for (const auto& object : second) all->setObject(object);
  return all;
}
}  // namespace

bool PYXAVVideoTimingElement::requiresDSC(const PYXAVVideoColorElement& colour) const {
  return has_id(*compressed_colours_, colour);
}

void PYXAVVideoTimingElement::setColorModes(const ZLKArray& colours) {
  unsafe_colours_ = intersect_ids(colours, *unsafe_colours_);
  compressed_colours_ = intersect_ids(colours, *compressed_colours_);
  colours_ = ZLKArray::withArray(colours);
}

void PYXAVVideoTimingElement::mergeFrom(const PYXAVVideoTimingElement& other) {
  encodings_ |= other.encodings_;
  if (colours_.get() == other.colours_.get()) return;
  unsafe_colours_ = concatenate(*unsafe_colours_, *other.unsafe_colours_);
  setColorModes(*concatenate(*colours_, *other.colours_));
}

bool PYXAVVideoTimingElement::removeColorModesOf(const PYXAVVideoTimingElement& other) {
  const auto has_equivalent = [&](const PYXAVVideoColorElement& colour) {
    bool is_found = false;
    other.colours_->iterateObjects([&](ZLKObject& object) {
      const auto& its = static_cast<const PYXAVVideoColorElement&>(object);
      is_found = colour.isEquivalent(its) && (requiresDSC(colour) || !other.requiresDSC(its));
      return is_found;
    });
    return is_found;
  };
  const auto remaining = ZLKArray::create();
  for (const auto& object : *colours_)
    if (!has_equivalent(static_cast<const PYXAVVideoColorElement&>(*object))) remaining->setObject(object);
  if (remaining->getCount() != colours_->getCount()) setColorModes(*remaining);
  return remaining->getCount() != 0;
}

void PYXAVVideoTimingElement::setDownstream(Ref<PYXAVVideoTimingElement> element) {
  downstream_ = element.get() == this ? nullptr : std::move(element);
}

// --- Ranking of timings ----------------------------------------------------------------------------------------------

void PYXAVVideoTimingElement::setScore(u32 flags) {
  constexpr u32 kMillion = 1'000'000, kMaxRate = 1000;
  constexpr struct {
    u32 flag, points;
  } kPoints[] = {{0x20, 10'000}, {0x10, 10'000}, {0x08, 5000}, {0x02, 100}, {0x01, 100}};
  score_flags_ = flags;
  u32 score = static_cast<u32>((activePixelRate() + kMillion / 2) / kMillion);
  for (const auto& [flag, points] : kPoints)
    if (flags & flag) score += points;
  set_score(score + (flags & 0x04 ? kMaxRate : axis(1).rate >> 16));
}

bool PYXAVVideoTimingElement::isEquivalent(const PYXAVVideoTimingElement& that, bool* replace) const {
  static const u32 thousandths = boot_arg("av_refresh_rate_threshold", 1000);
  const u32 threshold = ((thousandths << 13) | 62) / 125;
  const PYXAVVideoTimingElement &own = downstreamOrSelf(), &its = that.downstreamOrSelf();
  const u32 rate = own.preciseSyncRate(1), its_rate = its.preciseSyncRate(1);
  if (own.is_virtual() != its.is_virtual() || own.active(0) != its.active(0) ||
      own.active(1) != its.active(1) || own.isInterlaced() != its.isInterlaced() ||
      own.syncRate(1) != its.syncRate(1) ||
      (rate > its_rate ? rate - its_rate : its_rate - rate) >= threshold)
    return false;
  if (!replace) return true;
  if (own.origin_.source > its.origin_.source ||
      (own.origin_.source == its.origin_.source && own.isFractionalRate() && !its.isFractionalRate()))
    *replace = true;
  else
    *replace = !hasDownstream() && that.hasDownstream();
  return true;
}

bool PYXAVVideoTimingElement::isEqualTo(const ZLKObject& object) const {
  const auto* const other = _ZLKDynamicCast<PYXAVVideoTimingElement>(&object);
  return other && std::memcmp(&record_, &other->record_, sizeof record_) == 0 &&
         origin_.standard_type == other->origin_.standard_type && origin_.source == other->origin_.source &&
         is_virtual() == other->is_virtual();
}

Ref<ZLKDictionary> PYXAVVideoTimingElement::copyDictionary() const {
  constexpr u32 kOverscanned = 1;
  const auto dictionary = PYXAVElement::copyDictionary();
  ZLKDictionary* const to = dictionary.get();
  const struct {
    const char* key;
    u32 value;
  } numbers[] = {{"ElementType", static_cast<u32>(Type::timing)},  {"ScanInformation", record_.scan},
                 {"ValidPixelEncodings", validPixelEncodings()},   {"StandardType", origin_.standard_type},
                 {"TimingType", static_cast<u32>(origin_.source)}, {"AspectRatio", record_.aspect_ratio},
                 {"PreciseAspectRatio", preciseAspectRatio()}};
  for (const auto& [key, value] : numbers) PYXAV::setDictionaryNumber(to, key, value);
  const struct {
    const char* key;
    bool value;
  } booleans[] = {{"IsInterlaced", isInterlaced()},
                  {"IsSplit", isSplit()},
                  {"IsOverscanned", record_.scan == kOverscanned},
                  {"IsPreferred", is_preferred_},
                  {"IsPromoted", is_promoted_}};
  for (const auto& [key, value] : booleans) PYXAV::setDictionaryBoolean(to, key, value);
  PYXAV::setDictionaryData(to, "ElementData", &record_, sizeof record_);
  dictionary->setObject("ColorModes", colours_);
  dictionary->setObject("UnsafeColorElementIDs", unsafe_colours_);
  dictionary->setObject("DSCRequiredColorElementIDs", compressed_colours_);
  if (downstream_) dictionary->setObject("DownstreamFormat", downstream_->copyDictionary());
  if (origin_.standard != Standard::none)
    PYXAV::setDictionaryNumber(to, "TimingStandard", static_cast<u32>(origin_.standard));
  if (origin_.source == Source::cea_short_id)
    PYXAV::setDictionaryNumber(to, "CEAShortID", origin_.cea_short_id);
  dictionary->setObject("HorizontalAttributes", PYXAV::axisDictionary(record_, 0));
  dictionary->setObject("VerticalAttributes", PYXAV::axisDictionary(record_, 1));
  return dictionary;
}

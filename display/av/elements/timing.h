// The elements that describe the timings of a display: size and frame rate of the picture, and the colour modes that
// can be used with them.
#pragma once
#include "display/av/elements/colour.h"
#include "display/av/link/rates.h"
#include "display/av/timings/standard_timings.h"

struct TimingOrigin {
  enum class Source : u32 {
    established = 0,
    standard_code = 1,
    formula = 2,
    descriptor = 3,
    cea_short_id = 4
  };
  enum class Standard : u32 { none = 0, dmt = 1, gtf = 2, cvt = 3, cea = 4 };

  Source source = Source::descriptor;
  u32 standard_type = 1;  // 1: VESA, 2: CEA
  Standard standard = Standard::none;
  u32 cea_short_id = 0;  // number of the timing in the standard for televisions; 0: none
};

class PYXAVVideoTimingElement : public PYXAVElement {
  KIT_CLASS(PYXAVVideoTimingElement, PYXAVElement);

 public:
  using Source = TimingOrigin::Source;
  using Standard = TimingOrigin::Standard;

  // These functions return null if the size or rate is 0, or if the timing is unknown.
  static Ref<PYXAVVideoTimingElement> initWithData(const TimingRecord& record,
                                                   const TimingOrigin& origin = {});
  static Ref<PYXAVVideoTimingElement> initWithDetailedTiming(std::span<const u8, 18> descriptor,
                                                             u32 standard_type);
  static Ref<PYXAVVideoTimingElement> initWithFormula(u32 width, u32 height, u32 rate, Source source,
                                                      Standard standard, Blanking blanking);
  // Some rates are 0.1 % lower than their nominal value. `has_integer_rate` selects the nominal one.
  static Ref<PYXAVVideoTimingElement> initWithCEAShortID(u32 code, bool has_integer_rate);
  static Ref<PYXAVVideoTimingElement> initWithElement(const PYXAVVideoTimingElement& source);
  // Returns a copy with different horizontal timing. If `pixel_clock` is 0, the copy gets the clock that keeps the
  // frame rate.
  static Ref<PYXAVVideoTimingElement> initDownstream(const PYXAVVideoTimingElement& source,
                                                     const TimingAxis& across, u32 pixel_clock);
  PYXAVVideoTimingElement(const TimingRecord& record, const TimingOrigin& origin);

  const TimingRecord& timingData() const { return record_; }
  const TimingOrigin& origin() const { return origin_; }
  const TimingAxis& axis(u32 number) const { return record_.axes[number]; }
  u32 total(u32 number) const { return axis(number).total; }
  u32 active(u32 number) const { return axis(number).active; }
  u32 preciseSyncRate(u32 number) const { return axis(number).rate; }
  u32 syncRate(u32 number) const { return PYXAV::round_rate_to_hertz(axis(number).rate); }
  u64 activeSize() const { return u64{active(1)} << 32 | active(0); }
  u64 totalSize() const { return u64{total(1)} << 32 | total(0); }
  u32 aspectRatio() const { return record_.aspect_ratio; }  // code from 1 to 17; 0: unknown
  u32 scanInformation() const { return record_.scan; }
  u32 standardType() const { return origin_.standard_type; }
  Source timingType() const { return origin_.source; }
  Standard timingStandard() const { return origin_.standard; }
  u32 ceaShortID() const { return origin_.cea_short_id; }
  u32 pixelClock(u32* tolerance = nullptr) const;
  u64 activePixelRate() const;
  u32 preciseAspectRatio() const;  // returns the aspect ratio with 16 fractional bits
  bool isInterlaced() const { return record_.is_interlaced(); }
  bool isFractionalRate() const;  // whether the rate is fractional, such as 59.94 Hz
  bool isCEATiming() const;       // whether it is a standard timing of televisions
  bool isSplit() const { return record_.flags & TimingRecord::kSplitIntoHalves; }
  void setSplit(bool is_split);

  // If the link converts this timing on its way to the display, these functions also change the converted timing
  // (`downstream_`).
  void setScanInformation(u32 code);
  void setPreferred(bool is_preferred, u32 priority);
  void setPromoted(bool is_promoted);
  void setValidPixelEncodings(u32 mask);
  void setValidPixelEncoding(u32 encoding, bool is_valid);

  bool isPreferred() const { return is_preferred_; }
  u32 preferredPriority() const { return priority_; }  // a larger value is preferred
  bool isPromoted() const { return is_promoted_; }
  u32 validPixelEncodings() const { return isReal() ? encodings_ : ~0u; }
  bool supports420() const { return validPixelEncodings() & kYcbcr420EncodingBit; }
  bool is420Only() const { return validPixelEncodings() == kYcbcr420EncodingBit; }

  const ZLKArray& colorModes() const { return *colours_; }
  void setColorModes(const ZLKArray& colours);  // also discards the data about the previous colour modes
  const ZLKArray& unsafeColorElementIDs() const { return *unsafe_colours_; }
  void setUnsafeColorElementIDs(Ref<ZLKArray> ids) { unsafe_colours_ = std::move(ids); }
  const ZLKArray& dscRequiredColorElementIDs() const { return *compressed_colours_; }
  void setDSCRequiredColorElementIDs(Ref<ZLKArray> ids) { compressed_colours_ = std::move(ids); }
  bool requiresDSC(const PYXAVVideoColorElement& colour) const;

  void mergeFrom(const PYXAVVideoTimingElement& other);
  bool removeColorModesOf(const PYXAVVideoTimingElement& other);  // returns whether any colour modes are left

  bool hasDownstream() const { return static_cast<bool>(downstream_); }
  const PYXAVVideoTimingElement& downstreamOrSelf() const { return downstream_ ? *downstream_ : *this; }
  void setDownstream(Ref<PYXAVVideoTimingElement> element);

  void setScore(u32 flags);
  bool isEquivalent(const PYXAVVideoTimingElement& other, bool* replace = nullptr) const;
  bool isEqualTo(const ZLKObject& other) const override;
  Ref<ZLKDictionary> copyDictionary() const override;

 private:
  static constexpr u32 kYcbcr420EncodingBit = 1 << 1, kDefaultEncodingsMask = 0x1FFD;

  TimingRecord record_;
  const TimingOrigin origin_;
  u32 score_flags_ = 0;
  Ref<ZLKArray> colours_ = ZLKArray::create(), unsafe_colours_ = ZLKArray::create(),
                compressed_colours_ = ZLKArray::create();
  u32 encodings_ = kDefaultEncodingsMask;
  bool is_preferred_ = false, is_promoted_ = false;
  u32 priority_ = 0;
  Ref<PYXAVVideoTimingElement> downstream_;
};

// Returns the code of the nearest aspect ratio, or 0 if the ratio is too large.
u32 aspect_ratio_code(u32 ratio);

// A colour mode: encoding, depth and range of the colours.
#pragma once
#include "display/av/elements/element.h"
#include "display/av/link/link_record.h"

class PYXAVVideoColorElement : public PYXAVElement {
  KIT_CLASS(PYXAVVideoColorElement, PYXAVElement);

 public:
  struct Characteristics {  // data of the display for this mode; each may be null
    Ref<ZLKDictionary> chromaticity, white_point, luminance;
    Ref<ZLKArray> hdr_static_metadata_types;
  };
  static Ref<PYXAVVideoColorElement> createColorElement(const ColourRecord& record, u32 standard,
                                                        Characteristics characteristics = {}) {
    return make<PYXAVVideoColorElement>(record, standard, std::move(characteristics));
  }
  PYXAVVideoColorElement(const ColourRecord& record, u32 standard, Characteristics characteristics);

  const ColourRecord& colorData() const { return record_; }
  u32 depth() const { return record_.depth; }
  u32 pixelEncoding() const { return record_.encoding; }
  u32 dynamicRange() const { return record_.range; }
  u32 colorimetry() const { return record_.colorimetry; }
  u32 eotf() const { return record_.transfer_function; }
  u32 standardType() const { return standard_; }
  const Characteristics& characteristics() const { return characteristics_; }
  const Ref<ZLKDictionary>& chromaticity() const { return characteristics_.chromaticity; }
  const Ref<ZLKDictionary>& whitePoint() const { return characteristics_.white_point; }
  const Ref<ZLKDictionary>& displayLuminance() const { return characteristics_.luminance; }
  const Ref<ZLKArray>& hdrStaticMetadataTypes() const { return characteristics_.hdr_static_metadata_types; }
  bool supportsDSC() const { return record_.flags & ColourRecord::kSupportsCompression; }

  // If the link converts this colour mode, the display receives the downstream mode instead.
  bool hasDownstream() const { return static_cast<bool>(downstream_); }
  const PYXAVVideoColorElement& downstreamOrSelf() const { return downstream_ ? *downstream_ : *this; }
  void setDownstream(Ref<PYXAVVideoColorElement> element);

  bool isEqual(const ZLKObject& other, bool compares_virtual) const;
  bool isEqualTo(const ZLKObject& other) const override { return isEqual(other, true); }
  bool isEquivalent(const PYXAVVideoColorElement& other, bool* replace = nullptr) const;
  Ref<ZLKDictionary> copyDictionary() const override;

 private:
  const ColourRecord record_;
  const u32 standard_;
  const Characteristics characteristics_;
  Ref<PYXAVVideoColorElement> downstream_;
};

// Returns how preferable a colour mode is: 0 to 998, higher is better.
u32 colour_score(const ColourRecord& colour);

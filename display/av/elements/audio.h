// An audio format that a display supports.
#pragma once
#include "display/av/elements/element.h"
#include "display/av/link/link_record.h"

enum AVAudioFormat : u32 {
  kAvLinearPcm = 1,
  kAvAc3 = 2,
  kAvEac3 = 13,
  kAvAtmosEac3 = 14,
  kAvAtmosEac3SevenOne = 15,
  kAvTrueHdMat1 = 16,
  kAvTrueHdMat2 = 17,
  kAvAtmosMat2 = 18,
  kAvTrueHdMat21 = 19,
  kAvAtmosMat21 = 20,
};

class PYXAVAudioElement : public PYXAVElement {
  KIT_CLASS(PYXAVAudioElement, PYXAVElement);

 public:
  // `stream_rate` may differ from the sample rate of the link. 0: the usual rate for the format.
  static Ref<PYXAVAudioElement> createAudioElement(const AudioLinkData& link, u32 stream_rate,
                                                   u32 max_channels, bool is_virtual);
  // Returns null if the format does not support the rate.
  static Ref<PYXAVAudioElement> createCompressedAudioElement(u32 format, u32 rate, u32 max_channels,
                                                             bool is_virtual);
  static Ref<ZLKArray> createBasicAudioElements(bool is_virtual);
  static Ref<ZLKArray> createVirtualCompressedAudio(u32 format);  // null if the format is not compressed

  PYXAVAudioElement(const AudioLinkData& link, u32 stream_rate, u32 max_channels)
      : link_(link), stream_rate_(stream_rate), max_channels_(max_channels) {}

  const AudioLinkData& audioData() const { return link_; }
  u32 stream_sample_rate() const { return stream_rate_; }
  u32 max_channel_count() const { return max_channels_; }
  const Ref<ZLKArray>& channel_layouts() const { return layouts_; }  // null if no layouts were assigned
  void set_channel_layouts(Ref<ZLKArray> layouts) { layouts_ = std::move(layouts); }

  bool isEqual(const ZLKObject& other, bool compares_virtual) const;
  bool isEqualTo(const ZLKObject& other) const override { return isEqual(other, true); }
  bool isEquivalent(const PYXAVAudioElement& other, bool* replace = nullptr) const;
  Ref<ZLKDictionary> copyDictionary() const override;

 private:
  const AudioLinkData link_;
  const u32 stream_rate_, max_channels_;
  Ref<ZLKArray> layouts_;
};

// Assigns speakers to the channels of an audio stream.
#pragma once
#include <array>

#include "display/av/elements/element.h"

constexpr u32 kChannelAllocationCount = 50;  // codes defined by CTA-861

// Returns the speakers of a code, with the same bits as in the EDID: 0 front left and right, 1 low frequencies, 2 front
// centre, 3 rear left and right, 4 rear centre, 5 front left and right of centre, 6 rear left and right of centre,
// 7 front wide, 8 front high, 9 top centre, 10 front centre high.
u32 speakers_of_channel_allocation(u32 channel_allocation);

struct ChannelLayoutRecord {
  u32 channels;         // number of channels, up to the last one with a speaker
  u32 active_channels;  // number of channels with a speaker
  std::array<u32, 8> speakers;
};
static_assert(sizeof(ChannelLayoutRecord) == 40);

class PYXAVAudioChannelLayoutElement : public PYXAVElement {
  KIT_CLASS(PYXAVAudioChannelLayoutElement, PYXAVElement);

 public:
  static constexpr u32 kNoChannelAllocation = ~0u;
  // Returns null for `kNoChannelAllocation`. Codes that CTA-861 does not define have no speakers.
  static Ref<PYXAVAudioChannelLayoutElement> createChannelLayoutElement(u32 channel_allocation);
  explicit PYXAVAudioChannelLayoutElement(u32 channel_allocation);

  const ChannelLayoutRecord& layout() const { return layout_; }
  u32 channel_allocation() const { return channel_allocation_; }
  bool isEqualTo(const ZLKObject& other) const override;
  Ref<ZLKDictionary> copyDictionary() const override;

 private:
  const u32 channel_allocation_;
  ChannelLayoutRecord layout_{};
};

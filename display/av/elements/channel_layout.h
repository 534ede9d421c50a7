// Where the loudspeakers stand that a stream's channels are for.
#pragma once
#include <array>

#include "display/av/elements/element.h"

constexpr u32 kChannelAllocations = 50;  // codes of CTA-861

// The loudspeakers of a code, as in a display's list of its own: bit 0 front left and right, 1 low frequencies, 2 front
// centre, 3 rear left and right, 4 rear centre, 5 and 6 between front and rear ones and the centre, 7 front wide ones,
// 8 front high ones, 9 top centre, 10 front centre high.
u32 speakers_of_allocation(u32 allocation);

struct ChannelLayoutRecord {
  u32 channels;         // up to the last one that has a loudspeaker
  u32 active_channels;  // that have one
  std::array<u32, 8> speakers;
};
static_assert(sizeof(ChannelLayoutRecord) == 40);

class PYXAVAudioChannelLayoutElement : public PYXAVElement {
  KIT_CLASS(PYXAVAudioChannelLayoutElement, PYXAVElement);

 public:
  static constexpr u32 kNoAllocation = ~0u;
  // Null for no allocation. Those beyond the list have no loudspeakers.
  static Ref<PYXAVAudioChannelLayoutElement> createChannelLayoutElement(u32 allocation);
  explicit PYXAVAudioChannelLayoutElement(u32 allocation);

  const ChannelLayoutRecord& layout() const { return layout_; }
  u32 allocation() const { return allocation_; }
  bool isEqualTo(const ZLKObject& other) const override;
  Ref<ZLKDictionary> copyDictionary() const override;

 private:
  const u32 allocation_;
  ChannelLayoutRecord layout_{};
};

#include "display/av/elements/channel_layout.h"

#include <cstring>

#include "display/av/base/dictionary.h"

namespace {
enum Speaker : u8 {
  kNone,
  kFrontLeft,
  kFrontCentre,
  kFrontRight,
  kFrontLeftCentre,
  kFrontRightCentre,
  kRearLeft,
  kRearCentre,
  kRearRight,
  kRearLeftCentre,
  kRearRightCentre,
  kLowFrequencies,
  kFrontLeftWide,
  kFrontRightWide,
  kFrontLeftHigh,
  kFrontCentreHigh,
  kFrontRightHigh,
  kTopCentre,
};

const char* name_of(u32 speaker) {
  constexpr const char* kNames[] = {"None",
                                    "Front Left",
                                    "Front Center",
                                    "Front Right",
                                    "Front Left Center",
                                    "Front Right Center",
                                    "Rear Left",
                                    "Rear Center",
                                    "Rear Right",
                                    "Rear Left Center",
                                    "Rear Right Center",
                                    "Low Frequency Effects",
                                    "Front Left Wide",
                                    "Front Right Wide",
                                    "Front Left High",
                                    "Front Center High",
                                    "Front Right High",
                                    "Top Center"};
  return speaker < std::size(kNames) ? kNames[speaker] : "Unknown";
}

// The speakers that a layout can contain, and their channels. A pair of speakers uses both `channels`. A single speaker
// uses the first channel, or the second one if an earlier entry already uses the first. Both numbers are equal if a
// single speaker has only one possible channel.
constexpr struct {
  u8 bit;
  u8 speakers[2];  // a single speaker has no second entry
  u8 channels[2];
} kSpeakerGroups[] = {
    {0, {kFrontLeft, kFrontRight}, {0, 1}},
    {1, {kLowFrequencies}, {2, 2}},
    {2, {kFrontCentre}, {3, 3}},
    {3, {kRearLeft, kRearRight}, {4, 5}},
    {5, {kFrontLeftCentre, kFrontRightCentre}, {6, 7}},
    {6, {kRearLeftCentre, kRearRightCentre}, {6, 7}},
    {7, {kFrontLeftWide, kFrontRightWide}, {6, 7}},
    {8, {kFrontLeftHigh, kFrontRightHigh}, {6, 7}},
    {4, {kRearCentre}, {4, 6}},
    {10, {kFrontCentreHigh}, {6, 7}},
    {9, {kTopCentre}, {7, 7}},
};

ChannelLayoutRecord layout_of(u32 channel_allocation) {
  ChannelLayoutRecord layout{};
  const u32 speakers = speakers_of_channel_allocation(channel_allocation);
  const auto place = [&](u8 channel, u8 speaker) {
    layout.speakers[channel] = speaker;
    ++layout.active_channels;
    if (layout.channels <= channel) layout.channels = channel + 1u;
  };
  for (const auto& [bit, pair, channels] : kSpeakerGroups) {
    if (!(speakers >> bit & 1)) continue;
    const bool is_pair = pair[1] != kNone;
    place(is_pair || layout.speakers[channels[0]] == kNone ? channels[0] : channels[1], pair[0]);
    if (is_pair) place(channels[1], pair[1]);
  }
  return layout;
}
}  // namespace

u32 speakers_of_channel_allocation(u32 channel_allocation) {
  constexpr u16 kSpeakers[kChannelAllocationCount] = {
      0x001, 0x003, 0x005, 0x007, 0x011, 0x013, 0x015, 0x017, 0x009, 0x00B, 0x00D, 0x00F, 0x019,
      0x01B, 0x01D, 0x01F, 0x049, 0x04B, 0x04D, 0x04F, 0x021, 0x023, 0x025, 0x027, 0x031, 0x033,
      0x035, 0x037, 0x029, 0x02B, 0x02D, 0x02F, 0x40D, 0x40F, 0x20D, 0x20F, 0x109, 0x10B, 0x089,
      0x08B, 0x21D, 0x21F, 0x41D, 0x41F, 0x60D, 0x60F, 0x10D, 0x10F, 0x08D, 0x08F};
  return channel_allocation < kChannelAllocationCount ? kSpeakers[channel_allocation] : 0;
}

Ref<PYXAVAudioChannelLayoutElement> PYXAVAudioChannelLayoutElement::createChannelLayoutElement(
    u32 channel_allocation) {
  return channel_allocation == kNoChannelAllocation
             ? nullptr
             : make<PYXAVAudioChannelLayoutElement>(channel_allocation);
}
PYXAVAudioChannelLayoutElement::PYXAVAudioChannelLayoutElement(u32 channel_allocation)
    : channel_allocation_(channel_allocation), layout_(layout_of(channel_allocation)) {}

bool PYXAVAudioChannelLayoutElement::isEqualTo(const ZLKObject& object) const {
  const auto* const other = _ZLKDynamicCast<PYXAVAudioChannelLayoutElement>(&object);
  return other && std::memcmp(&layout_, &other->layout_, sizeof layout_) == 0;
}

Ref<ZLKDictionary> PYXAVAudioChannelLayoutElement::copyDictionary() const {
  const auto dictionary = PYXAVElement::copyDictionary();
  const auto names = ZLKArray::create();
  for (u32 i = 0; i < layout_.channels; ++i)
    names->setObject(ZLKString::withCStringNoCopy(name_of(layout_.speakers[i])));
  const struct {
    const char* key;
    u32 value;
  } numbers[] = {{"ElementType", static_cast<u32>(Type::channel_layout)},
                 {"ActiveChannelCount", layout_.active_channels},
                 {"ChannelCount", layout_.channels},
                 {"ChannelAllocation", channel_allocation_}};
  for (const auto& [key, value] : numbers) PYXAV::setDictionaryNumber(dictionary.get(), key, value);
  PYXAV::setDictionaryData(dictionary.get(), "ElementData", &layout_, sizeof layout_);
  dictionary->setObject("ChannelLayout", names);
  return dictionary;
}

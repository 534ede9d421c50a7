#include "display/av/elements/audio.h"

#include <cstring>

#include "display/av/base/dictionary.h"

namespace {
constexpr u32 kStereoChannelCount = 2, kDefaultSampleSize = 16, kDefaultSampleRate = 48'000;

// Returns whether the format is sent over the link at a higher sample rate than its own.
bool exceeds_own_sample_rate_on_link(u32 format) { return format >= kAvEac3 && format <= kAvAtmosMat21; }

u32 default_channel_count(const AudioLinkData& link) {
  if (exceeds_own_sample_rate_on_link(link.format)) return 8;
  if (link.format == kAvLinearPcm) return link.channels;
  return link.format == kAvAc3 ? 6 : 0;
}

// Returns the sample rate of the link for audio with the sample rate `rate`, or 0 if the format does not support
// `rate`.
u32 link_sample_rate(u32 format, u32 rate) {
  constexpr u32 kHighest = 768'000, kHighestOfDiscs = 705'600;
  if (!exceeds_own_sample_rate_on_link(format)) return rate;
  if (format < kAvTrueHdMat1) return rate * 4;
  switch (rate) {
    case 48'000:
    case 96'000:
    case 192'000: return kHighest;
    case 44'100:
    case 88'200:
    case 176'400: return kHighestOfDiscs;
    default: return 0;
  }
}
}  // namespace

Ref<PYXAVAudioElement> PYXAVAudioElement::createAudioElement(const AudioLinkData& link, u32 stream_rate,
                                                             u32 max_channels, bool is_virtual) {
  if (!max_channels) max_channels = default_channel_count(link);
  if (!stream_rate)
    stream_rate = exceeds_own_sample_rate_on_link(link.format) ? link.sample_rate / 4 : link.sample_rate;
  auto element = make<PYXAVAudioElement>(link, stream_rate, max_channels);
  element->set_virtual(is_virtual);
  return element;
}

Ref<PYXAVAudioElement> PYXAVAudioElement::createCompressedAudioElement(u32 format, u32 rate, u32 max_channels,
                                                                       bool is_virtual) {
  const u32 of_link = link_sample_rate(format, rate);
  if (!of_link) return nullptr;
  return createAudioElement({.format = format,
                             .channels = kStereoChannelCount,
                             .sample_size = kDefaultSampleSize,
                             .sample_rate = of_link},
                            rate, max_channels, is_virtual);
}

Ref<ZLKArray> PYXAVAudioElement::createBasicAudioElements(bool is_virtual) {
  auto elements = ZLKArray::create();
  for (const u32 rate : {kDefaultSampleRate, 44'100u, 32'000u}) {
    elements->setObject(createAudioElement({.format = kAvLinearPcm,
                                            .channels = kStereoChannelCount,
                                            .sample_size = kDefaultSampleSize,
                                            .sample_rate = rate},
                                           rate, kStereoChannelCount, is_virtual));
    if (is_virtual) break;
  }
  return elements;
}

Ref<ZLKArray> PYXAVAudioElement::createVirtualCompressedAudio(u32 format) {
  if (format != kAvAc3 && !exceeds_own_sample_rate_on_link(format)) return nullptr;
  auto elements = ZLKArray::create();
  elements->setObject(createCompressedAudioElement(
      format, kDefaultSampleRate, exceeds_own_sample_rate_on_link(format) ? 8 : 6, /*is_virtual=*/true));
  return elements;
}

bool PYXAVAudioElement::isEqual(const ZLKObject& object, bool compares_virtual) const {
  const auto* const other = _ZLKDynamicCast<PYXAVAudioElement>(&object);
  return other && stream_rate_ == other->stream_rate_ &&
         std::memcmp(&link_, &other->link_, sizeof link_) == 0 &&
         (!compares_virtual || is_virtual() == other->is_virtual());
}
bool PYXAVAudioElement::isEquivalent(const PYXAVAudioElement& other, bool* replace) const {
  if (!isEqual(other, false)) return false;
  if (replace) *replace = isReal() && !other.isReal();
  return true;
}

Ref<ZLKDictionary> PYXAVAudioElement::copyDictionary() const {
  const auto dictionary = PYXAVElement::copyDictionary();
  const struct {
    const char* key;
    u32 value;
  } numbers[] = {{"ElementType", static_cast<u32>(Type::audio)},
                 {"Format", link_.format},
                 {"ChannelCount", link_.channels},
                 {"MaxChannelCount", max_channels_},
                 {"LinkSampleRate", link_.sample_rate},
                 {"StreamSampleRate", stream_rate_},
                 {"SampleSize", link_.sample_size}};
  for (const auto& [key, value] : numbers) PYXAV::setDictionaryNumber(dictionary.get(), key, value);
  PYXAV::setDictionaryData(dictionary.get(), "ElementData", &link_, sizeof link_);
  PYXAV::setDictionaryObject(dictionary.get(), "AudioChannelLayoutElements", layouts_);
  return dictionary;
}

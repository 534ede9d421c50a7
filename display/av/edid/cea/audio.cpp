/*
 * Turns the audio and speaker blocks of an EDID into audio elements and speaker bits of the sink.
 * Each three-byte audio descriptor is expanded into one element for each supported combination of
 * format, sample rate and, for PCM, sample size and channel count.
 */
#include "display/av/base/dictionary.h"
#include "display/av/edid/cea/blocks.h"

namespace {
// The index is the number of the rate's bit in the second byte of a descriptor.
constexpr u32 kSampleRates[] = {32'000, 44'100, 48'000, 88'200, 96'000, 176'400, 192'000};

// Bit i of `sizes` enables kSizes[i]. Three sizes and up to eight channels give 3 x 7 = 21
// elements; a maximum of one channel gives none.
void add_pcm_formats(ZLKArray& to, u32 rate, u8 sizes, u32 max_channels) {
  constexpr u8 kSizes[] = {16, 20, 24};
  for (u32 i = 0; i < std::size(kSizes); ++i)
    for (u32 channels = 2; channels <= max_channels && sizes >> i & 1; ++channels)
      to.setObject(PYXAVAudioElement::createAudioElement(
          {.format = kAvLinearPcm, .channels = channels, .sample_size = kSizes[i], .sample_rate = rate}, rate,
          channels, false));
}

void add_audio_formats(ZLKArray& to, u32 code, u32 rate, u8 details, u32 channels) {
  constexpr u32 kLinearPcm = 1, kAc3 = 2, kEac3 = 10, kMat = 12;
  const auto add = [&](u32 format) {
    if (auto element = PYXAVAudioElement::createCompressedAudioElement(format, rate, channels, false))
      to.setObject(element);
  };
  switch (code) {
    case kLinearPcm: add_pcm_formats(to, rate, details, channels); return;
    case kAc3: add(kAvAc3); return;
    case kEac3:
      add(kAvEac3);
      if (details & 1) add(kAvAtmosEac3);
      if (details & 2) add(kAvAtmosEac3SevenOne);
      return;
    case kMat: {
      if (!(details & 1)) {
        add(kAvTrueHdMat1);
        return;
      }
      const bool is_new = details & 2;
      add(is_new ? kAvTrueHdMat21 : kAvTrueHdMat2);
      // The Atmos variants are left out at 176.4 and 192 kHz.
      if (rate < 176'400) add(is_new ? kAvAtmosMat21 : kAvAtmosMat2);
      return;
    }
    default: return;
  }
}
}  // namespace

void cea::parse_audio(PYXAVSink& sink, Data data) {
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "Processing CEA v3 Audio Data Block (ADB)");
  // One or two bytes left over at the end are ignored.
  for (; data.size() >= 3; data = data.subspan(3)) {
    SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "%02x %02x %02x", data[0], data[1], data[2]);
    const auto elements = ZLKArray::create();
    // Goes from the highest rate down, so elements with high rates are added first.
    for (u32 i = std::size(kSampleRates); i-- > 0;)
      if (data[1] >> i & 1)
        add_audio_formats(*elements, data[0] >> 3 & 0x0F, kSampleRates[i], data[2], (data[0] & 7u) + 1);
    sink.addElements(*elements);
  }
}

void cea::parse_speakers(PYXAVSink& sink, Data data) {
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3",
              "Processing CEA v3 Speaker Allocation Data Block (SADB)");
  // Adds to the bits that are already recorded, so a second block cannot clear them.
  if (!data.empty()) sink.data.speakers |= data[0];
  if (data.size() >= 2) sink.data.speakers |= data[1] << 8;
}

/*
 * Turns link records into nested dictionaries with readable names in place of most codes. The kind
 * of a record selects the conversion: a video link is divided into colour and timing, and the
 * timing into one dictionary for each axis. Info frames take a separate path, on which a function
 * from the caller fetches them one at a time. No state is kept between calls, and each result is a
 * newly created dictionary.
 */
#include "display/av/link/link_dictionary.h"

#include <algorithm>

#include "display/av/base/dictionary.h"
#include "display/av/link/rates.h"

Ref<ZLKDictionary> PYXAV::linkDictionary(const LinkRecord& record) {
  const auto dictionary = ZLKDictionary::create();
  setDictionaryString(dictionary.get(), "LinkType", element_kind_name(record.kind));
  setDictionaryNumber64(dictionary.get(), "LinkTime", record.time);
  // For kinds other than video and audio, "LinkData" holds the unconverted bytes of the video
  // part. Readers must therefore check "LinkType" before they treat the entry as a dictionary.
  if (record.kind == kAvVideo)
    dictionary->setObject("LinkData", videoLinkDictionary(record.video));
  else if (record.kind == kAvAudio)
    dictionary->setObject("LinkData", audioLinkDictionary(record.audio));
  else
    setDictionaryData(dictionary.get(), "LinkData", &record.video, sizeof record.video);
  return dictionary;
}

Ref<ZLKDictionary> PYXAV::audioLinkDictionary(const AudioLinkData& link) {
  const auto dictionary = ZLKDictionary::create();
  setDictionaryString(dictionary.get(), "Format", audio_format_name(link.format));
  setDictionaryNumber(dictionary.get(), "ChannelCount", link.channels);
  setDictionaryNumber(dictionary.get(), "SampleSize", link.sample_size);
  setDictionaryNumber(dictionary.get(), "LinkSampleRate", link.sample_rate);
  return dictionary;
}

namespace {
// The size is deduced from the table, so the check of the range follows when names are added. With
// two names, value 1 gives the second one and value 2 gives "Unknown".
template <std::size_t kCount>
const char* name_of(const char* const (&names)[kCount], u32 value) {
  return value < kCount ? names[value] : "Unknown";
}

Ref<ZLKDictionary> colour_dictionary(const ColourRecord& colour) {
  // The value is the index, so the names must keep the order of `AVRange`.
  constexpr const char* kRangeNames[] = {"Full", "Limited"};
  // In the order of `AVTransferFunction`: `kPq` is 2 and selects the third name.
  constexpr const char* kTransferFunctionNames[] = {"Traditional gamma (SDR)", "Traditional gamma (HDR)",
                                                    "SMPTE ST 2084 (PQ)", "BT.2100 HLG"};
  const auto dictionary = ZLKDictionary::create();
  PYXAV::setDictionaryNumber(dictionary.get(), "Depth", colour.depth);
  PYXAV::setDictionaryString(dictionary.get(), "PixelEncoding", PYXAV::pixel_encoding_name(colour.encoding));
  PYXAV::setDictionaryString(dictionary.get(), "DynamicRange", name_of(kRangeNames, colour.range));
  PYXAV::setDictionaryString(dictionary.get(), "EOTF",
                             name_of(kTransferFunctionNames, colour.transfer_function));
  PYXAV::setDictionaryString(dictionary.get(), "Colorimetry", PYXAV::colorimetry_name(colour.colorimetry));
  return dictionary;
}

Ref<ZLKDictionary> timing_dictionary(const TimingRecord& timing) {
  const auto dictionary = ZLKDictionary::create();
  dictionary->setObject("HorizontalAttributes", PYXAV::axisDictionary(timing, 0));
  dictionary->setObject("VerticalAttributes", PYXAV::axisDictionary(timing, 1));
  PYXAV::setDictionaryBoolean(dictionary.get(), "IsInterlaced", timing.is_interlaced());
  return dictionary;
}
}  // namespace

Ref<ZLKDictionary> PYXAV::videoLinkDictionary(const VideoLinkData& link) {
  constexpr u32 kSixteenths = 4096;  // 1/16 as a number with 16 fractional bits
  const auto dictionary = ZLKDictionary::create();
  ZLKDictionary* const to = dictionary.get();
  // Only the bits in `kLinkId` form the identifier; the comparison of links applies the same mask.
  setDictionaryNumber(to, "LinkID", link.id & VideoLinkData::kLinkId);
  setDictionaryString(to, "Mode", link_mode_name(link.mode));
  // Mirroring has no flag of its own in the dictionary's source; it is derived from the capture
  // mode.
  setDictionaryBoolean(to, "IsMirroring", link.mode == kAvCapture);
  dictionary->setObject("Color", colour_dictionary(link.colour));
  dictionary->setObject("Timing", timing_dictionary(link.timing));
  setDictionaryBoolean(to, "DSCEnabled", link.flags & VideoLinkData::kCompressed);
  setDictionaryBoolean(to, "VRREnabled", link.flags & VideoLinkData::kVariableRefreshRate);
  // Converts sixteenths to 16 fractional bits: 128, which is 8 bits per pixel, becomes 524288, or
  // 8 * 65536. Even the largest 16-bit value stays below 2^32.
  setDictionaryNumber(to, "DSCBitsPerPixel", link.bits_per_pixel * kSixteenths);
  setDictionaryData(to, "DSCParameters", link.compression.data(), sizeof link.compression);
  return dictionary;
}

// `number` is used as an index without a check and must be 0 (horizontal) or 1 (vertical).
Ref<ZLKDictionary> PYXAV::axisDictionary(const TimingRecord& timing, u32 number) {
  const TimingAxis& axis = timing.axes[number];
  const auto dictionary = ZLKDictionary::create();
  // The rate appears twice: "SyncRate" is rounded to hertz, while "PreciseSyncRate" is the stored
  // value. Readers that need fractions of a hertz must use the second.
  const struct {
    const char* key;
    u32 value;
  } values[] = {{"Total", axis.total},
                {"FrontPorch", axis.front_porch},
                {"SyncWidth", axis.sync_width},
                {"BackPorch", axis.back_porch},
                {"Active", axis.active},
                {"SyncRate", round_rate_to_hertz(axis.rate)},
                {"PreciseSyncRate", axis.rate},
                {"SyncPolarity", axis.polarity},
                {"PixelRepetition", axis.pixel_repetition}};
  for (const auto& [key, value] : values) setDictionaryNumber(dictionary.get(), key, value);
  return dictionary;
}

Ref<ZLKDictionary> PYXAV::info_frames_dictionary(const std::function<IoStatus(InfoFrame& frame)>& get) {
  auto frames = ZLKDictionary::create();
  for (u32 i = 0; i < InfoFrame::kTypeCount; ++i) {
    // The type is set before the call because it tells `get` which frame is wanted. The other
    // members start as zero.
    InfoFrame frame{.type = InfoFrame::kFirstType + i};
    // Frames that can't be fetched are left out, so a missing key is normal. The length comes from
    // the frame and can exceed the payload: 26 is stored as 26 bytes, but 40 is cut to 28.
    if (get(frame) == IoStatus::ok)
      setDictionaryData(frames.get(), info_frame_name(frame.type), frame.payload,
                        std::min<u32>(frame.length, sizeof frame.payload));
  }
  return frames;
}

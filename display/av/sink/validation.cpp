// Removes audio formats and combinations of timings and colours that the link does not support.
#include <algorithm>

#include "display/av/base/dictionary.h"
#include "display/av/link/link_fields.h"
#include "display/av/sink/sink.h"

void PYXAVSink::validateElements() {
  SINK_DETAIL(*this, kAvLifecycle, "validateElements", "Validating elements");
  validateTimingElements();
  validateAudioElements();
}

// Checks the limits of cables and old displays. The transmitter checks its own limits.
bool PYXAVSink::is_link_within_limits(const VideoLinkData& link) const {
  constexpr u32 kHdmi = 340'000'000, kDvi = 165'000'000, kVga = 193'250'000;
  switch (data.sink_type) {
    case kAvHdmi: return PYXAV::linkCharacterRate(link) <= kHdmi;
    case kAvDvi: return PYXAV::pixelRate(link.timing) <= (data.is_dual_link ? 2 * kDvi : kDvi);
    case kAvVga: return PYXAV::pixelRate(link.timing) <= kVga;
    default: return true;
  }
}

bool PYXAVSink::validateVideoMode(const PYXAVVideoTimingElement& timing, const PYXAVVideoColorElement& colour,
                                  VideoModeCheckResult* fit, u32 direction) {
  constexpr u32 kLeavesOutSink = 1;
  LinkRecord record{.time = 0, .kind = kAvVideo, .unused = 0, .video = {}};
  record.video.colour = colour.colorData();
  record.video.timing = timing.timingData();
  const auto mark = [](bool holds, const char* text) { return holds ? text : ""; };
  SINK_DETAIL(*this, kAvSinkElements, "validateVideoMode",
              "Validating %s timing ID=%llu%s%s color ID=%llu%s%s", PYXAV::direction_name(direction),
              static_cast<unsigned long long>(timing.id()), mark(timing.is_virtual(), "V"),
              mark(timing.hasDownstream(), "C"), static_cast<unsigned long long>(colour.id()),
              mark(colour.is_virtual(), "V"), mark(colour.hasDownstream(), "C"));
  const bool leaves_out_sink =
      timing.is_virtual() || colour.is_virtual() || colour.hasDownstream() || timing.hasDownstream();
  if (port.validateLink(record, direction, leaves_out_sink ? kLeavesOutSink : 0) != IoStatus::ok)
    return false;
  if (fit)
    *fit = {.is_safe = is_link_within_limits(record.video),
            .is_compressed = (record.video.flags & VideoLinkData::kCompressed) != 0};
  return true;
}

bool PYXAVSink::can_combine(const PYXAVVideoTimingElement& timing, const PYXAVVideoColorElement& colour,
                            VideoModeCheckResult& fit) {
  const PYXAVVideoTimingElement& last_timing = timing.downstreamOrSelf();
  const PYXAVVideoColorElement& last_colour = colour.downstreamOrSelf();
  const u32 encoding = last_colour.pixelEncoding();
  const bool is_hdmi = data.sink_type == kAvHdmi, is_display_port = data.sink_type == kAvDisplayPort;
  const auto supports_halved = [&] {
    constexpr u32 kCodes[] = {96, 97, 101, 102, 106, 107};  // large timings at 50 and 60 Hz
    const TimingOrigin& origin = last_timing.origin();
    return is_display_port || (is_hdmi && origin.source == TimingOrigin::Source::cea_short_id &&
                               std::ranges::find(kCodes, origin.cea_short_id) != std::end(kCodes));
  };
  if (encoding >= kEncodingCount || !has_bit(last_timing.validPixelEncodings(), encoding)) return false;
  switch (encoding) {
    case kEncodingRgb:
      if (last_colour.dynamicRange() == kRangeLimited && !last_timing.isCEATiming()) return false;
      break;
    case kEncoding420:
      if (!supports_halved()) return false;
      break;
    default:
      if (encoding <= kEncodingDolbyRgb && !is_hdmi && !is_display_port) return false;
  }
  if (!validateVideoMode(timing, colour, &fit, kAvUpstream)) return false;
  if (timing.hasDownstream() || colour.hasDownstream()) {
    VideoModeCheckResult last;
    if (!validateVideoMode(last_timing, last_colour, &last, kAvDownstream)) return false;
    fit.is_safe = last.is_safe;
  }
  if (timing.hasDownstream() &&
      !port.validateTimingConversion(timing.timingData(), last_timing.timingData(), colour.colorData()))
    return false;
  return !colour.hasDownstream() ||
         validateColorFormatConversion(colour.colorData(), last_colour.colorData());
}

bool PYXAVSink::validateColorFormatConversion(const ColourRecord& from, const ColourRecord& to) const {
  SINK_DETAIL(*this, kAvSinkElements, "validateColorFormatConversion",
              "Validating color format conversion using default implemantation that does not allow any "
              "conversion");
  return !(PYXAV::compareVideoLinkData({.colour = from}, {.colour = to}) & kColourFieldsMask);
}

// Removes the encodings of standard Dolby Vision from timings for which it is not defined.
void PYXAVSink::limit_dolby_vision(PYXAVVideoTimingElement& timing) {
  constexpr u32 kSlow = 297'000'000, kFast = 594'000'000, kSmall = 1280;
  const PYXAVVideoTimingElement& last = timing.downstreamOrSelf();
  const u32 width = last.active(0), height = last.active(1), clock = last.pixelClock();
  const bool is_uhd = width <= 3840 && height <= 2160;
  const bool is_slow = is_uhd && clock <= kSlow, is_fast = is_uhd && clock <= kFast;
  const bool is_beyond = !is_slow && (!data.dolby.supports_2160p60 || !is_fast);
  if (last.isInterlaced() || width <= kSmall || is_beyond) {
    SINK_DETAIL(*this, kAvSinkElements, "validateTimingElements",
                "timing ID %u does not support standard Dolby Vision (%ux%u interlaced=%u, pixelClock=%u, "
                "lte1280=%d lte2160p30Hz=%d lte2160p60Hz=%d Supports_2160p60Hz=%d, unsupported=%d)",
                static_cast<u32>(timing.id()), width, height, last.isInterlaced(), clock, width <= kSmall,
                is_slow, is_fast, data.dolby.supports_2160p60, is_beyond);
    for (const u32 encoding : {kEncodingDolby, kEncodingDolbyHdmi})
      timing.setValidPixelEncoding(encoding, false);
  }
  if (port.supportsHDMITunneling()) return;
  for (const u32 encoding : {kEncoding422Hdmi, kEncodingDolby422Hdmi})
    timing.setValidPixelEncoding(encoding, false);
}

void PYXAVSink::validateTimingElements() {
  if (colours.empty()) return;
  List<PYXAVVideoTimingElement> kept;
  List<PYXAVVideoColorElement> used;
  for (const auto& timing : timings) {
    if (timing->isReal()) limit_dolby_vision(*timing);
    const auto modes = ZLKArray::create(), unsafe = ZLKArray::create(), compressed = ZLKArray::create();
    for (const auto& colour : colours) {
      VideoModeCheckResult fit;
      if (!can_combine(*timing, *colour, fit)) continue;
      modes->setObject(colour);
      if (std::ranges::none_of(used, [&](const auto& each) { return each.get() == colour.get(); }))
        used.push_back(colour);
      if (!fit.is_safe) PYXAV::appendNumber64(unsafe.get(), colour->id());
      if (!fit.is_compressed) continue;
      SINK_DETAIL(*this, kAvSinkElements, "validateTimingElements", "timing ID %llu colorID %llu require DSC",
                  static_cast<unsigned long long>(timing->id()),
                  static_cast<unsigned long long>(colour->id()));
      PYXAV::appendNumber64(compressed.get(), colour->id());
    }
    timing->setColorModes(*modes);
    timing->setUnsafeColorElementIDs(unsafe);
    timing->setDSCRequiredColorElementIDs(compressed);
    if (modes->getCount()) kept.push_back(timing);
  }
  timings = std::move(kept);
  colours = std::move(used);
}

void PYXAVSink::validateAudioElements() {
  std::erase_if(audio_formats, [this](const Ref<PYXAVAudioElement>& audio) {
    const AudioLinkData& its = audio->audioData();
    LinkRecord record{.time = 0, .kind = kAvAudio, .unused = 0, .video = {}};
    record.audio = {.format = its.format,
                    .channels = its.channels,
                    .sample_size = its.sample_size,
                    .sample_rate = its.sample_rate};
    return port.validateLink(record, kAvUpstream, audio->is_virtual()) != IoStatus::ok;
  });
}

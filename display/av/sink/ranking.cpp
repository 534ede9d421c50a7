// Ranks the timings by their similarity to the preferred one, and assigns channel layouts to the audio formats.
#include <algorithm>

#include "display/av/base/dictionary.h"
#include "display/av/sink/sink.h"

void PYXAVSink::processElements() {
  SINK_DETAIL(*this, kAvLifecycle, "processElements", "Processing elements");
  if (!timings.empty()) {
    choose_preferred_timing();
    for (const auto& timing : timings) rank(*timing);
  }
  filter_audio_formats();
}

void PYXAVSink::choose_preferred_timing() {
  constexpr u32 kFullHd = 16;
  if (preferred_timings->getCount()) return;
  const auto real = std::ranges::find_if(timings, [](const auto& timing) { return timing->isReal(); });
  if (real == timings.end()) {
    SINK_LOG(*this, kAvWarning, "processTimingElements",
             "No preferred timing element: using 1080p@60 (CTA VIC 16)");
    preferred_timings->setObject(PYXAVVideoTimingElement::initWithCEAShortID(kFullHd, false));
    return;
  }
  SINK_LOG(*this, kAvWarning, "processTimingElements",
           "No preferred timing element: using first non-virtual timing element (ID %llu).",
           static_cast<unsigned long long>((*real)->id()));
  (*real)->setPreferred(true, 0);
  preferred_timings->setObject(*real);
}

namespace {
// Conditions that increase the score of a timing
enum ScoreFlag : u32 {
  kTelevisionTiming = 0x01,
  kDescriptorTiming = 0x02,
  kSameRefreshRate = 0x04,
  kSameAspectRatio = 0x08,
  kPreferred = 0x10,
  kPromoted = 0x20,
};
}  // namespace

void PYXAVSink::rank(PYXAVVideoTimingElement& timing) {
  const bool is_cea = timing.isCEATiming();
  const u32 scan = is_cea ? data.cea.scan : data.base.scan;
  timing.setScanInformation(timing.isPreferred() && data.scan_it ? data.scan_it : scan);
  if (timing.is_virtual() || timing.score()) return;

  using Source = TimingOrigin::Source;
  const Source source = timing.origin().source;
  const bool is_described = source == Source::descriptor;
  const bool is_own_cea = is_cea && (is_described || source == Source::cea_short_id);
  const bool is_digital = data.sink_type == kAvDisplayPort || data.sink_type == kAvHdmi;
  const bool has_rate = preferred_timings->hasSameRefreshRate(timing),
             has_shape = preferred_timings->hasSameAspectRatio(timing),
             has_size = preferred_timings->hasSameActiveSize(timing),
             has_class = preferred_timings->hasSameResolutionClass(timing),
             is_faster = preferred_timings->hasSlowerElement(timing);
  u32 flags = (is_own_cea && is_digital ? kTelevisionTiming : 0u) | (has_rate ? kSameRefreshRate : 0u) |
              (has_shape ? kSameAspectRatio : 0u);

  const auto promote = [&](u32 more = 0) {
    timing.setPromoted(true);
    flags |= kPromoted | kSameAspectRatio | more;
  };
  if (timing.isPreferred()) {
    flags |= kPreferred;
    if (is_described && !(is_own_cea && is_digital)) flags |= kDescriptorTiming;
  } else if (has_size) {
    promote();
  } else if (has_rate && is_own_cea) {
    if (is_described || is_digital || has_shape || has_class) promote();
  } else if (has_rate && has_class) {
    promote();
  } else if (has_rate && has_shape && is_faster && timing.active(0) == 1024 && timing.active(1) == 768) {
    promote(kDescriptorTiming);
  }
  timing.setScore(flags);
  SINK_DETAIL(*this, kAvSinkElements, "processTimingElement",
              "Processing (%llu) %dx%d@%d%s score=%d matchingRate=%d matchingAspect=%d matchingDimension=%d "
              "matchingITTimingSource=%d greaterPixelClock=%d",
              static_cast<unsigned long long>(timing.id()), timing.active(0), timing.active(1),
              timing.preciseSyncRate(1) >> 16, timing.isInterlaced() ? "i" : "p", timing.score(), has_rate,
              has_shape, has_size, has_class, is_faster);
}

// Audio with 20 bits is offered only if 24 bits are supported too, or if there is no other format.
void PYXAVSink::filter_audio_formats() {
  constexpr u32 kOddSize = 20, kLargeSize = 24;
  List<PYXAVAudioElement> kept, odd;
  bool has_large = false;
  for (const auto& audio : audio_formats) {
    // A display that supports audio is not a DVI display, even if it was taken for one.
    if (audio->isReal() && data.sink_type == kAvDvi) data.sink_type = data.port_type;
    const u32 size = audio->audioData().sample_size;
    (size == kOddSize ? odd : kept).push_back(audio);
    has_large |= size == kLargeSize;
    if (audio->audioData().format == kAvLinearPcm) choose_channel_layouts(*audio);
  }
  if (has_large) kept.insert(kept.end(), odd.begin(), odd.end());
  if (!kept.empty()) audio_formats = std::move(kept);
}

void PYXAVSink::choose_channel_layouts(PYXAVAudioElement& audio) {
  // Usual speaker allocations for 2 to 8 channels.
  constexpr u8 kDefault[] = {0x00, 0x01, 0x03, 0x07, 0x0B, 0x0F, 0x13};
  const u32 channels = audio.audioData().channels;
  auto layouts = ZLKArray::create();
  for (const auto& layout : channel_layouts)
    if (layout->layout().channels == channels) layouts->setObject(layout);
  const u32 index = channels - 2;
  if (!layouts->getCount() && index < std::size(kDefault)) {
    const auto layout = PYXAVAudioChannelLayoutElement::createChannelLayoutElement(kDefault[index]);
    layout->set_virtual(true);
    channel_layouts.push_back(layout);
    addElement(layout);
    layouts->setObject(layout);
  }
  audio.set_channel_layouts(layouts);
}

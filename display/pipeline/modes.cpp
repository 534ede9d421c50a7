// A display that can be unplugged: the host hears of it, learns its modes, and chooses one.
#include <algorithm>

#include "display/av/link/colours.h"
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/pipeline/sink_modes.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/protocol/driver_calls.h"
#include "display/registry/av_properties.h"
#include "display/registry/publications.h"

namespace {
constexpr const char *kWidth = "DisplayWidth", *kHeight = "DisplayHeight", *kTiming = "DPTimingModeId";
constexpr const char *kTimings = "TimingElements", *kColours = "ColorElements",
                     *kAttributes = "DisplayAttributes", *kTransport = "Transport", *kIdentity = "EDID UUID",
                     *kSameIdentity = "GXVUUID", *kContainer = "DisplayContainerID";

void publish_text(const char* key, const Ref<ZLKObject>& value) {
  if (const auto text = _ZLKDynamicCast<ZLKString>(value)) publish_named_zlk_string(key, text.get());
}

GXV::DisplayTimings timings_of(const VideoTiming& timing) {
  const auto axis = [](u32 active, const VideoTiming::Blanking& blanking) -> GXV::DisplayTimings::Axis {
    return {active, blanking.before, blanking.after, blanking.sync};
  };
  return {axis(timing.width, timing.horizontal), axis(timing.height, timing.vertical),
          GXV::DisplayTimings::kLink};
}

// In which order the components of a pixel leave the pipe.
std::array<u32, 3> component_order(u32 encoding) {
  switch (encoding) {
    case kEncoding422DisplayPort:
    case kEncoding422Hdmi: return {3, 3, 3};
    case kEncoding444:
    case kEncodingDolby422:
    case kEncodingDolby444: return {2, 0, 1};
    default: return {0, 1, 2};
  }
}

// What nobody knows is taken for the usual.
void check_colour(const VideoColour& colour) {
  constexpr const char* kFunction = "videointerface_set_color_gated";
  constexpr u32 kCoefficients = bits_of({kBt601, kBt709, kBt2020Ycc, kDolbyColorimetry});
  const bool is_known = colour.encoding < kEncodings, has_range = colour.range < kRanges;
  if (!is_known)
    log_error("GXV %s: unknown color space (%d), defaulting to RGB\n", kFunction, colour.encoding);
  if (!is_known || has_bit(bits_of({kEncodingRgb, 13, 14}), colour.encoding)) {
    if (!has_range) log_error("GXV %s: unknown dynamic range (%d), using full\n", kFunction, colour.range);
    return;
  }
  if (colour.encoding == kEncoding420 || colour.encoding == kEncodingDolby ||
      colour.encoding == kEncodingDolbyHdmi)
    return;
  if (!has_range) log_error("%s: unknown dynamic range (%d), using full\n", kFunction, colour.range);
  if (colour.colorimetry >= kColorimetries || !has_bit(kCoefficients, colour.colorimetry))
    log_error("%s: unknown color coefficient (%d), using 709\n", kFunction, colour.colorimetry);
}
}  // namespace

// --- It comes and goes -----------------------------------------------------------------------------------------------

void UnifiedPipeline::plugged(bool is_plugged) {
  if (!pipe_.is_external_link) return;  // a built-in display is always there
  workloop.runAction([&] { is_plugged ? plug_gated() : unplug_gated(); });
}

void UnifiedPipeline::plug_gated() {
  if (std::exchange(is_plugged_, true)) return;
  if (link_calls_allowed) return introduce_display();
  log_error("VideoInterface::Plug callback: AP not ready yet, mark hot-plug pending\n");
}

void UnifiedPipeline::unplug_gated() {
  if (!std::exchange(is_plugged_, false)) return;
  clear_mode_state();
  for (const char* const key :
       {kColours, kTimings, kAttributes, kTransport, kIdentity, kContainer, kSameIdentity})
    removeProperty(key);
  uses_link_ = false;
  static_cast<void>(power_.set_display_state_gated({.only_if_changed = false}));
  if (link_calls_allowed) hotplug_notify(false);
}

void UnifiedPipeline::introduce_display() {
  videointerface_filter_modes();
  hotplug_notify(true);
}

void UnifiedPipeline::hotplug_notify(bool is_plugged) {
  call_host(driver_calls::publish_client_value, is_plugged);
}

void UnifiedPipeline::videointerface_filter_modes() {
  const VideoSink sink = video_->sink();
  if (sink.colours) publish_av_property(kColours, *GXV::usable_colours(*sink.colours));
  if (sink.timings)
    publish_av_property(kTimings, *GXV::usable_timings(*sink.timings, GXV::UPPipe::kWidestSource,
                                                       GXV::UPPipe::kHighestSource));
  if (sink.attributes) publish_av_property(kAttributes, *sink.attributes);
  if (sink.transport) publish_av_property(kTransport, *sink.transport);
  publish_text(kIdentity, sink.identity);
  publish_text(kSameIdentity, sink.identity);
  publish_text(kContainer, sink.container);
}

// --- Its mode --------------------------------------------------------------------------------------------------------

GXVStatus UnifiedPipeline::mode_chosen(u32, u32) {
  return workloop.runAction([&] { return mode_set_gated(); });
}

GXVStatus UnifiedPipeline::mode_set_gated() {
  const auto mode = video_->mode();
  if (!mode) return GXV_ERROR;
  const auto& [timing, colour] = *mode;
  set_display_size(timing.width, timing.height);
  if (is_changing_mode_) pipe_.set_frame(timings_of(timing));
  pipe_.configuration().set_active_size(timing.width, timing.height);
  if (timing.is_split) {
    log_error("%s: Requires DP Split\n", __func__);
    if (timing.width % 2) log_error("%s: ERROR!! DP Split cannot be enabled when hactive is odd\n", __func__);
    set_device_power(true);
  }
  pipe_.set_mode(GXV::PipeClocks::Timing{timing.rate, timing.width, timing.height});
  check_colour(colour);
  const auto order = component_order(colour.encoding);
  pipe_.timing_block().set_mode_fields(order[0], order[1], order[2]);
  setPropertyU32(kWidth, timing.width);
  setPropertyU32(kHeight, timing.height);
  setPropertyU32(kTiming, timing.id);
  log_error("%s: %dx%d@%d Hz link: %d\n", __func__, timing.width, timing.height, refresh_rate(),
            video_->is_link_ready());
  return GXV_OK;
}

u32 UnifiedPipeline::refresh_rate() const {
  constexpr u32 kUsual = 60;
  const auto mode = video_->mode();
  return mode ? mode->timing.rate >> 16 : kUsual;
}

u64 UnifiedPipeline::bandwidth() {
  constexpr u32 kPipe = 0;
  const auto mode = video_->mode();
  const u64 kilohertz = pipe_.getClockFrequency(kPipe) / 1000;
  return mode && kilohertz ? u64{mode->timing.width} * mode->timing.height * 1000 / kilohertz : 0;
}

void UnifiedPipeline::clear_mode_state() {
  if (!is_aot_active())
    for (const char* const key : {kTiming, kWidth, kHeight}) removeProperty(key);
  pipe_.set_mode(std::nullopt);
}

GXVStatus UnifiedPipeline::set_digital_out_mode(u32 colour_id, u32 timing_id) {
  const GXVStatus status =
      pipe_.is_external_link
          ? workloop.runAction([&] { return set_digital_out_mode_impl(colour_id, timing_id); })
          : GXV_UNSUPPORTED;
  if (status != GXV_OK) log_error("%s returned %x\n", __func__, status);
  forces_mode_ = false;
  return status;
}

GXVStatus UnifiedPipeline::set_digital_out_mode_impl(u32 colour_id, u32 timing_id) {
  const GXV::DisplayPower::PowerSequence sequence(power_);
  const auto mode = video_->mode();
  const bool is_set =
      mode && mode->timing.id == timing_id && mode->colour.id == colour_id && video_->is_link_ready();
  if (is_set && !forces_mode_) {
    log_error("%s: Already set to timingID: %d colorID: %d. %dx%d link: %d\n", __func__, timing_id, colour_id,
              mode->timing.width, mode->timing.height, 1);
    return GXV_OK;
  }
  // A link that does not say what it can do has nothing to refuse.
  const auto has = [](const auto& modes, u32 id) {
    return modes.empty() || std::ranges::any_of(modes, [=](const auto& mode) { return mode.id == id; });
  };
  if (!has(video_->timings(), timing_id) || !has(video_->colours(), colour_id)) return GXV_REFUSED;
  is_changing_mode_ = true;
  const GXVStatus status = change_mode(colour_id, timing_id);
  is_changing_mode_ = false;
  return status;
}

// The display goes dark for it.
GXVStatus UnifiedPipeline::change_mode(u32 colour_id, u32 timing_id) {
  constexpr u32 kUntilDark = 200'000;  // microseconds
  clear_mode_state();
  uses_link_ = false;
  power_.change_display_state({.only_if_changed = false});
  workloop.commandSleep(&is_changing_mode_, _ksq_timebase_now() + _ksq_timer_us_to_ticks(kUntilDark));
  log_error("%s: timingID: %d colorID: %d\n", "set_digital_out_mode_impl", timing_id, colour_id);
  if (!video_->set_mode(colour_id, timing_id)) return GXV_REFUSED;
  const GXVStatus status = mode_set_gated();
  link_ready_gated(true);
  return status;
}

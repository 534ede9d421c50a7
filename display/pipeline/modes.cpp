// Adapts the pipe to the video mode that the link to the display uses.
#include "display/av/link/colours.h"
#include "display/library/log.h"
#include "display/pipeline/unified_pipeline.h"

namespace {
constexpr const char *kWidthKey = "DisplayWidth", *kHeightKey = "DisplayHeight",
                     *kTimingKey = "DPTimingModeId";

GXV::DisplayTimings to_display_timings(const VideoTiming& timing) {
  const auto axis = [](u32 active, const VideoTiming::Blanking& blanking) -> GXV::DisplayTimings::Axis {
    return {active, blanking.back_porch, blanking.front_porch, blanking.sync_width};
  };
  return {axis(timing.width, timing.horizontal), axis(timing.height, timing.vertical),
          GXV::DisplayTimings::kLink};
}

// Returns the arguments for set_component_order(), which select the order in which a pixel's components leave the pipe.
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

// Logs unknown values of the link's colour mode. The pipe then uses the usual values.
void log_unsupported_colour(const VideoColourMode& colour) {
  constexpr const char* kFunction = "videointerface_set_color_gated";
  constexpr u32 kCoefficients = bit_mask({kBt601, kBt709, kBt2020Ycc, kDolbyColorimetry});
  const bool is_known = colour.encoding < kEncodingCount, has_range = colour.range < kRangeCount;
  if (!is_known)
    log_error("GXV %s: unknown color space (%d), defaulting to RGB\n", kFunction, colour.encoding);
  if (!is_known || has_bit(bit_mask({kEncodingRgb, 13, 14}), colour.encoding)) {
    if (!has_range) log_error("GXV %s: unknown dynamic range (%d), using full\n", kFunction, colour.range);
    return;
  }
  if (colour.encoding == kEncoding420 || colour.encoding == kEncodingDolby ||
      colour.encoding == kEncodingDolbyHdmi)
    return;
  if (!has_range) log_error("%s: unknown dynamic range (%d), using full\n", kFunction, colour.range);
  if (colour.colorimetry >= kColorimetryCount || !has_bit(kCoefficients, colour.colorimetry))
    log_error("%s: unknown color coefficient (%d), using 709\n", kFunction, colour.colorimetry);
}
}  // namespace

GXVStatus UnifiedPipeline::on_mode_selected(u32, u32) {
  return workloop.runAction([&] { return mode_set_gated(); });
}

GXVStatus UnifiedPipeline::mode_set_gated() {
  const auto mode = video_->mode();
  if (!mode) return GXV_ERROR;
  const auto& [timing, colour] = *mode;
  set_display_size(timing.width, timing.height);
  pipe_.set_frame_size(to_display_timings(timing));
  pipe_.configuration().set_active_size(timing.width, timing.height);
  if (timing.is_split) {
    log_error("%s: Requires DP Split\n", __func__);
    if (timing.width % 2) log_error("%s: ERROR!! DP Split cannot be enabled when hactive is odd\n", __func__);
    set_device_power(true);
  }
  pipe_.set_mode(GXV::PipeClocks::Timing{timing.rate, timing.width, timing.height});
  log_unsupported_colour(colour);
  const auto order = component_order(colour.encoding);
  pipe_.timing_block().set_component_order(order[0], order[1], order[2]);
  setPropertyU32(kWidthKey, timing.width);
  setPropertyU32(kHeightKey, timing.height);
  setPropertyU32(kTimingKey, timing.id);
  log_error("%s: %dx%d@%d Hz link: %d\n", __func__, timing.width, timing.height, refresh_rate(),
            video_->is_link_ready());
  return GXV_OK;
}

u32 UnifiedPipeline::refresh_rate() const {
  constexpr u32 kDefault = 60;
  const auto mode = video_->mode();
  return mode ? mode->timing.rate >> 16 : kDefault;
}

u64 UnifiedPipeline::bandwidth() {
  constexpr u32 kPipe = 0;
  const auto mode = video_->mode();
  const u64 kilohertz = pipe_.getClockFrequency(kPipe) / 1000;
  return mode && kilohertz ? u64{mode->timing.width} * mode->timing.height * 1000 / kilohertz : 0;
}

void UnifiedPipeline::clear_mode_state() {
  if (!is_aot_active())
    for (const char* const key : {kTimingKey, kWidthKey, kHeightKey}) removeProperty(key);
  pipe_.set_mode(std::nullopt);
}

// --- External displays (external_display.h) --------------------------------------------------------------------------

void UnifiedPipeline::on_connection_changed(bool is_connected) {
  if (!pipe_.is_external_link) return;  // a built-in display is always connected
  workloop.runAction([&] { external_.on_connection_changed(is_connected); });
}

GXVStatus UnifiedPipeline::set_digital_out_mode(u32 colour_id, u32 timing_id) {
  const auto choose = [&] {
    if (!power_.caller_may_wait()) return GXV_BUSY;
    const GXV::DisplayPower::PowerSequence sequence(power_);
    return external_.choose_mode(colour_id, timing_id);
  };
  const GXVStatus status = pipe_.is_external_link ? workloop.runAction(choose) : GXV_UNSUPPORTED;
  if (status != GXV_OK) log_error("%s returned %x\n", __func__, status);
  return status;
}

void UnifiedPipeline::on_display_lost(bool changes_mode) {
  clear_mode_state();
  update_power_for_link(changes_mode);
}

// If the display is off, its link must not stay active. VideoInterface::power_on() starts the link again, in the new mode.
GXVStatus UnifiedPipeline::on_mode_changed() {
  const GXVStatus status = mode_set_gated();
  link_ready_gated(true);
  if (!has_timings()) video_->did_power_off(false);
  return status;
}

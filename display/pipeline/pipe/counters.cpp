// Counters and statistics of the pipe's blocks that the host can enable and read.
#include <algorithm>

#include "display/pipeline/pipe/pipe.h"
#include "display/pipeline/unified_pipeline.h"

namespace GXV {

void UPPipe::enable_counters(const std::array<u32, kCounterCount>& wanted) {
  frame_counter_mask_ = 0;
  for (u32 i = 0; i < kCounterCount; ++i) frame_counter_mask_ |= u32{wanted[i] != 0} << i;
  const auto hold = [this](UPBlock& block, u32 counters) { block.hold(adds_up_all_ || counters); };
  for (UPBlock_GenPipe_v2& plane : planes_)
    hold(plane, wanted[kFirstLayerCounter] + wanted[kSecondLayerCounter] + wanted[kThirdLayerCounter]);
  hold(blend_, wanted[kBlendCounter]);
  hold(colour_manager_, wanted[kColourManagerCounter]);
  hold(config_, wanted[kConfigurationCounter]);
}

u32 UPPipe::read_block_status(u32 kind, u32 index) {
  switch (kind) {
    case kFirstLayerCounter:
    case kSecondLayerCounter:
    case kThirdLayerCounter: return index < kPlaneCount ? planes_[index].read_status() : 0;
    case kBlendCounter: return blend_.read_status();
    case kColourManagerCounter: return colour_manager_.read_status();
    case kConfigurationCounter: return config_.read_config_status();
    default: return 0;
  }
}

void UPPipe::start_picture_statistics(u64 frame_period) {
  if (std::exchange(counts_pictures_, true)) return;
  picture_level_.set_frame_period(frame_period);
  histogram_.request_histogram(histogram_.stats_available());
}

// Called when normal mode begins or ends. The statistics of the picture are needed in every mode, because the host
// reads them, and the panel's brightness depends on them.
void UPPipe::on_run_mode_changed(bool is_normal) {
  mark_all_registers_dirty();
  prc_.set_normal_mode(is_normal);
  histogram_.request_histogram(histogram_.stats_available());
}

// Updates the statistics of the picture. Their registers are only accessible while the panel's timings run and the pipe
// has power.
void UPPipe::update_picture_statistics() {
  if (!framebuffer_.has_timings() || !stream.has_power) return;
  const double before = picture_level_.level();
  picture_level_.accumulate_subframe_stats(
      frame_index_, {static_cast<u32>(brightness_.nits() + 0.5f), brightness_.update_count()},
      framebuffer_.display_reporter());
  if (picture_level_.level() != before) brightness_.on_picture_level_changed(picture_level_.level());
  if (vsh_.needs_picture_level()) vsh_.set_average_picture_level(static_cast<float>(picture_level_.level()));
}

// Ends the time of the displayed picture, because no other picture replaces it.
void UPPipe::end_picture_statistics() {
  if (!counts_pictures_) return;
  picture_level_.on_measurement_ended(_ksq_timebase_now());
  update_picture_statistics();
  picture_level_.restart();
}

void UPPipe::store_remaining_frame_time(double remaining) {
  constexpr double kMax = ~0u;
  host_frame_time_percentage_ = static_cast<u32>(std::clamp((1 - remaining) * 100, 0.0, kMax));
}

void UPPipe::fill_swap_info(SwapInfoBlobV2& info, bool is_current) {
  info.frame.shown_time = frame_start_;
  info.counters[kHostFrameTimeCounter] = host_frame_time_percentage_;
  if (!info.frame.frame_counter_mask || !framebuffer_.has_timings()) return;
  for (u32 i = 0; i < kBlockCounterCount; ++i)
    info.counters[i] = read_block_status(i, i <= kThirdLayerCounter ? info.frame.planes[i] : 0);
  if (!is_current || is_headless) return;
  info.blend_counter = info.counters[kBlendCounter];
  info.configuration_counter = info.counters[kConfigurationCounter];
}

}  // namespace GXV

#include "display/pipeline/panel/picture_level.h"

#include <algorithm>

#include "display/colour/gamma_scale.h"
#include "display/library/log.h"

namespace GXV {

AveragePictureLevel::AveragePictureLevel(PipeServices& pipe, const UPBlock_CDFD_v1& block)
    : pipe_(pipe), block_(block) {
  const std::unique_ptr<const DegammaTable> table(  // allocated because it is too large for the stack
      new DegammaTable(build_degamma_table({}, false)));
  std::ranges::transform(table->light, light_.begin(), [](double light) {
    return static_cast<u32>(light * UPBlock_CDFD_v1::kMaxLuminance + 0.5);
  });
}

void AveragePictureLevel::restart() {
  window_start_ = 0;
  on_measurement_ended(0);
  frame_ = ~0u;
}

// Updates the statistics of the pictures for the host. The power and energy of the panel can't be measured on this
// chip, so the host reads 0.
void AveragePictureLevel::accumulate_subframe_stats(u32 frame, const PanelLight& light,
                                                    GXVSimpleReporter* reporter) {
  using InterruptAcknowledge = WordRegister<0x4'5820>;
  constexpr u32 kStatistics = 1 << 19;
  if (const u64 end = __atomic_exchange_n(&window_end_, 0, __ATOMIC_RELAXED)) {
    add_displayed_picture(end);
    shown_colours_ = block_.get_stats();
    shown_nits_ = light.nits;
  }
  if (std::exchange(frame_, frame) != frame) measure_picture();
  figures_[kBrightnessUpdates].value = light.updates;
  if (reporter) static_cast<void>(reporter->report_simple_value(figures_));
  pipe_.stream.writeDirect(InterruptAcknowledge{kStatistics});
}

// Adds the statistics of a picture once for each frame in which it was displayed. The hardware only measures new
// pictures, so a window ends when the next picture has replaced this one.
void AveragePictureLevel::add_displayed_picture(u64 end) {
  const u64 start = std::exchange(window_start_, end);
  if (!start) return;
  if (end < start) {
    log_error("GXV:%s Stats corrupt \n", "accumulate_subframe_stats");
    return;
  }
  const u64 frames =
      frame_period_ ? (end - start + (frame_period_ - 1) / 2) / frame_period_ : u64{end != start};
  for (u32 i = 0; i < shown_colours_.size(); ++i) figures_[kRed + i].value += frames * shown_colours_[i];
  figures_[kFrameCount].value += frames;
  figures_[kNits].value += frames * shown_nits_;
  if (shown_nits_) figures_[kLitPanelFrameCount].value += frames;
}

void AveragePictureLevel::measure_picture() {
  const u64 pixels = u64{pipe_.width} * pipe_.height;
  const std::array<u64, 3> light = block_.weighted_sums(light_);
  double sum = 0;
  for (u32 i = 0; i < light.size(); ++i) sum += shares_[i] * static_cast<double>(light[i]);
  const double level = pixels ? sum / UPBlock_CDFD_v1::kMaxLuminance / static_cast<double>(pixels) : 0;
  if (std::exchange(level_, level) == level) return;
  figures_[kLevelThousandths].value = static_cast<u64>(level * 1000);
  figures_[kLevelSum].value += figures_[kLevelThousandths].value;
  ++figures_[kLevelChanges].value;
}

}  // namespace GXV

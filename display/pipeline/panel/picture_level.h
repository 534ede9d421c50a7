// Calculates the brightness of the pictures from the histograms of the hardware, for the host's reports.
#pragma once
#include "display/blocks/statistics/histogram.h"
#include "display/burnin/parameters.h"
#include "display/registry/reporters.h"

namespace GXV {

class AveragePictureLevel {
 public:
  AveragePictureLevel(PipeServices& pipe, const UPBlock_CDFD_v1& block);

  void set_frame_period(u64 ticks) { frame_period_ = ticks; }
  // `shares` are the contributions of red, green and blue to white.
  void set_colour_shares(const std::array<float, 3>& shares) { shares_ = shares; }
  void restart();                        // called when the panel has no picture
  void on_measurement_ended(u64 time) {  // called in interrupt context
    __atomic_store_n(&window_end_, time, __ATOMIC_RELAXED);
  }
  struct PanelLight {
    u32 nits, updates;
  };
  // Adds the statistics of the last picture to the reported values. Sends these if `reporter` is not null.
  void accumulate_subframe_stats(u32 frame, const PanelLight& light, GXVSimpleReporter* reporter);
  double level() const { return level_; }  // average level of the last picture; 1: completely white

 private:
  // The reported values. Unless stated otherwise, they are sums over all displayed frames.
  enum ReportedValue {
    kRed,
    kGreen,
    kBlue,
    kFrameCount,
    kLevelThousandths,  // average level of the last picture, in thousandths
    kLevelSum,          // increased by the new level whenever the level changes
    kLevelChanges,
    kNits,               // brightness of the panel
    kBrightnessUpdates,  // changes of the panel's brightness
    kLitPanelFrameCount
  };

  void add_displayed_picture(u64 end);
  void measure_picture();

  PipeServices& pipe_;
  const UPBlock_CDFD_v1& block_;
  // Relative light of the pixel values in each bin of the histogram.
  std::array<u32, PictureHistogram::kBinCount> light_;
  std::array<float, 3> shares_ = bics_params(30).picture_share;
  u64 frame_period_ = 0;
  u64 window_start_ = 0, window_end_ = 0;  // in ticks, 0: unknown; `window_end_` is accessed atomically
  // What the panel has shown since `window_start_`: the average of each colour, and the brightness of the panel.
  std::array<u8, 3> shown_colours_{};
  u32 shown_nits_ = 0;
  u32 frame_ = ~0u;  // the frame that was measured last
  double level_ = 0;

  GXVSimpleReporter::ReportedValue figures_[10]{{report_id("GEXPORED"), 0}, {report_id("GEXPOGRN"), 0},
                                                {report_id("GEXPOBLC"), 0}, {report_id("GEXPOFCC"), 0},
                                                {report_id("GEXPOAPL"), 0}, {report_id("GEXPOAPS"), 0},
                                                {report_id("GEXPOAPC"), 0}, {report_id("GEXPONIT"), 0},
                                                {report_id("GEXPOBLU"), 0}, {report_id("GEXPOBLF"), 0}};
};

}  // namespace GXV

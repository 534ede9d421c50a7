// How bright the pictures are, as the hardware counts their colours: for the host's reports.
#pragma once
#include "display/blocks/statistics/histogram.h"
#include "display/burnin/parameters.h"
#include "display/registry/reporters.h"

namespace GXV {

class PictureLevel {
 public:
  PictureLevel(PipeServices& pipe, const UPBlock_CDFD_v1& block);

  void set_frame_period(u64 ticks) { frame_period_ = ticks; }
  void set_colour_shares(const std::array<float, 3>& shares) { shares_ = shares; }  // of white
  void restart();                                                                   // the pipe had no power
  void window_ended(u64 time) {                                                     // in interrupt context
    __atomic_store_n(&window_end_, time, __ATOMIC_RELAXED);
  }
  // Null: the reporter wants nothing now. Its sums go on all the same.
  struct PanelLight {
    u32 nits, updates;
  };
  void accumulate_subframe_stats(u32 frame, const PanelLight& light, GXVSimpleReporter* reporter);
  double level() const { return level_; }  // of the last picture; 1: it is white

 private:
  // What is reported, summed over all frames on the glass unless it says otherwise.
  enum Figure {
    kRed,
    kGreen,
    kBlue,
    kFrames,
    kThousandths,     // of the last picture's level
    kThousandthsSum,  // over its changes
    kChanges,
    kNits,            // of the panel
    kUpdates,         // of its light
    kLitFrames
  };

  void add_window(u64 end, u32 nits);
  void measure();

  PipeServices& pipe_;
  const UPBlock_CDFD_v1& block_;
  std::array<u32, PictureHistogram::kBins> light_;  // of each signal
  std::array<float, 3> shares_ = bics_params(30).picture_share;
  u64 frame_period_ = 0;
  u64 window_start_ = 0, window_end_ = 0;  // ticks; 0: there is none. The end is changed atomically
  u32 frame_ = ~0u;                        // measured last
  double level_ = 0;

  GXVSimpleReporter::Value figures_[10]{
      {report_id("GEXPORED"), 0}, {report_id("GEXPOGRN"), 0}, {report_id("GEXPOBLC"), 0},
      {report_id("GEXPOFCC"), 0}, {report_id("GEXPOAPL"), 0}, {report_id("GEXPOAPS"), 0},
      {report_id("GEXPOAPC"), 0}, {report_id("GEXPONIT"), 0}, {report_id("GEXPOBLU"), 0},
      {report_id("GEXPOBLF"), 0}};
};

}  // namespace GXV

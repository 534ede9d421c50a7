// Finds segments in which the device rises or falls at a steady speed, and the probability that the wearer was on
// stairs. It processes the vertical filter's estimates while they arrive quickly. When they arrive slowly, it reports
// the current segments and pauses.
#pragma once
#include "hub/motion/core/samples.h"
#include "hub/motion/elevation/elevation_record.h"
#include "hub/motion/elevation/speed_segmentation.h"
#include "hub/motion/elevation/track.h"

struct VerticalMotionSegment {
  u64 start, end;   // in microseconds
  float slope = 0;  // in m/s
  float probability = -1;
  float altitudeChange = 0, residual = 0;  // in metres
  bool bigMove = false;

  bool is_valid_climb() const;
};

class QVRVerticalRateSegmenter {
 public:
  using ReportCallback = void (*)(void* context, const VerticalMotionSegment& segment);
  constexpr QVRVerticalRateSegmenter(ReportCallback report, void* context)
      : report_(report), context_(context) {}

  void onFilterSample(const VerticalMotionSample& sample);
  void onStepRecord(const StepRecord& record, u64 now);
  void onElevationRecord(const ElevationRecord& record) { elevation_flags_ = record.flags; }
  // Reports the current segments and discards the samples. Must be called when the following altitudes cannot be
  // compared with the previous ones.
  void interrupt();

 private:
  struct Sample {
    u64 time = 0;
    float altitude = 0, speed = 0, acceleration = 0;
  };
  struct Epoch {
    u64 time = 0;
    u16 flags = 0;
  };
  struct Window {  // mean values within 200 milliseconds
    u64 time = 0;
    float probability = -1;  // -1: unknown
    float altitude = 0, speed = 0;
  };
  struct WindowSums {
    float altitude = 0, speed = 0;
    u64 time = 0;
    u32 count = 0;
  };
  struct WindowRange {
    u32 first, last;  // both inclusive
  };

  void start_collecting_windows(u64 time);
  void clear_history();
  void store_sample(const Sample& sample);
  void add_to_window(const VerticalMotionSample& sample);
  void close_window(u64 time);
  void evaluate_last_climb();
  float climb_probability(u64 from, u64 to) const;

  void segment(bool is_last);
  void close_segment(const Window& end);
  void compute_statistics(VerticalMotionSegment& segment);
  void fit_line(VerticalMotionSegment& segment, WindowRange range);
  u32 index_of(u64 time) const;

  const ReportCallback report_;
  void* const context_;

  QVRRingBuffer<Sample, 308> samples_;  // the last ten seconds; samples in quick succession are skipped
  u64 last_sample_ = 0;                 // 0: no sample yet
  QVRRingBuffer<Epoch, 4> epochs_;
  QVRRingBuffer<Window, SpeedSegmentation::kMaxSpeedCount> windows_;  // the last minute, in windows of 200 ms
  StepCountHistory steps_;
  u16 elevation_flags_ = 0;

  WindowSums sums_;
  bool is_quick_ = false;
  bool is_fresh_ = true;  // whether the next segment is the first one; it starts with the oldest window
  u64 window_start_ = 0, last_flush_ = 0;
  Window segment_start_;  // where the next segment starts; `windows_` may no longer contain this window
  SpeedSegmentation segmentation_;
  std::array<float, SpeedSegmentation::kMaxSpeedCount> speeds_{};
};

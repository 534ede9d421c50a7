// Tracks the drift of an untouched glass: the slow change of its measurements. The host can read and write the record.
#pragma once
#include "sense/touch/raw/glass/frame.h"

struct DriftRecord {
  struct Image {
    s32 sums[kMaxNodes];                // four times each node's drift; begins as the sum of four frames
    u32 period, start_time, last_time;  // in milliseconds
    u8 frames, reserved[3];
  } images[2];
  u8 reserved[44];
};
static_assert(sizeof(DriftRecord) == 460);

class DriftCompensation {
 public:
  enum Image : u32 { position, force };
  struct TrackingLimits {
    u32 period;
    s32 steps[2];  // the largest change per period, for each image
  };
  static constexpr TrackingLimits kLimitsWhileUntouched{249, {3, 2}},
      kLimitsWhilePossiblyTouched{490, {1, 1}}, kLimitsWhileActive{3136, {1, 1}},
      kLimitsWhileTouched{176400, {1, 1}};

  void reset();
  void discard_frames() { record.images[0].frames = record.images[1].frames = 0; }
  bool has_baseline() const {
    return record.images[0].frames >= kInitialFrameCount && record.images[1].frames >= kInitialFrameCount;
  }

  // Subtracts the drift from the values. Sets them to 0 while the initial values are being learned. `limits` determines
  // how fast the drift is tracked; if it is null, the drift remains as it is. Returns whether the drift was updated.
  bool subtract_drift(Image image, u32 now, const TrackingLimits* limits, std::span<s16> values);

  DriftRecord record = {};

 private:
  static constexpr u8 kInitialFrameCount = 4;

  void add_initial_frame(u32 now, DriftRecord::Image& image, std::span<s16> values);
};

// Multiplies the values by the gains, which are in 4096ths.
void apply_gains(std::span<const u16> gains, std::span<s16> values);

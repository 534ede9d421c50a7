// The baseline: the mean of the first frames, which are measured while nothing touches the glass. The host can read and
// write the record.
#pragma once
#include <algorithm>

#include "sense/touch/raw/glass/frame.h"

struct GlassBaselineRecord {
  static constexpr u8 kInitialFrameCount = 4;

  s32 sums[kRawImageCount - 1][kMaxNodes];
  s32 channel_sums[kChannelCount];
  u32 start_times[kRawImageCount], last_times[kRawImageCount];
  u8 frames[kRawImageCount];
};
static_assert(sizeof(GlassBaselineRecord) == 864);

class GlassBaseline {
 public:
  void reset() { record = {}; }
  // Discards the baseline. The next frames become the new one.
  void discard_frames() { std::ranges::fill(record.frames, u8{0}); }

  bool has_baseline(RawImageIndex image) const {
    return record.frames[image] >= GlassBaselineRecord::kInitialFrameCount;
  }
  // Adds the frame to the baseline while that is being learned. Returns a bit for each image that was added.
  u8 add_initial_frame(const RawFrame& frame);
  // Returns the difference from the baseline, or zeros while the baseline is unknown.
  NodeImage difference_from_baseline(const RawFrame& frame, RawImageIndex image) const;

  GlassBaselineRecord record = {};

 private:
  void add(const RawFrame& frame, RawImageIndex image);
};

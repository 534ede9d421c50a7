// What the glass measures while nothing touches it: the mean of the first frames. The host can read and write the record.
#pragma once
#include <algorithm>

#include "sense/touch/raw/glass/frame.h"

struct RestingRecord {
  static constexpr u8 kFrames = 4;

  s32 sums[kRawImages - 1][kMostNodes];
  s32 channel_sums[kChannels];
  u32 start_times[kRawImages], last_times[kRawImages];
  u8 frames[kRawImages];
};
static_assert(sizeof(RestingRecord) == 864);

class RestingImages {
 public:
  void reset() { record = {}; }
  void forget() { std::ranges::fill(record.frames, u8{0}); }  // the next frames show it anew

  bool is_known(RawImage image) const { return record.frames[image] >= RestingRecord::kFrames; }
  // Returns the images that were added, a bit for each.
  u8 learn(const RawFrame& frame);
  // What has changed since; zeros as long as it is not known.
  NodeImage changes(const RawFrame& frame, RawImage image) const;

  RestingRecord record = {};

 private:
  void add(const RawFrame& frame, RawImage image);
};

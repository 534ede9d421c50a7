// Finds the maxima of a signal, stores them in rings, and removes those that are too close to a larger one.
#pragma once
#include <algorithm>
#include <array>

#include "common/value_ring.h"
#include "sense/heart_rate/memory/sort.h"

struct Peak {
  u32 index;  // index of the sample after the peak
  float value;
  float weight = 1;  // 0: the peak is no confirmed beat, see Tachogram::confirm_beat()
  // Only for peaks of the channels' mean. For maxima: the share of the LEDs' light that returns. For minima, which are
  // found as maxima of the inverted signal: the power of the noise.
  float level = 0;
  float raw_mean = 0;  // mean of the reflected light
};

class PeakTracker {
 public:
  bool tachogram_peak_track(float x, Peak* peak) {  // returns whether there is a peak
    const s32 direction = has_last_ ? (x > last_) - (x < last_) : 0;
    const bool is_peak = count_ >= 2 && direction && direction < direction_;
    if (is_peak) *peak = {.index = count_, .value = x};
    if (direction) direction_ = direction;
    last_ = x;
    has_last_ = true;
    ++count_;
    return is_peak;
  }
  void skip_samples(u32 samples) { count_ += samples; }
  // Must be called when the signal's filter was reset. Otherwise, the values before and after the reset would be
  // compared, and the difference could count as a peak.
  void forget_last_value() {
    has_last_ = false;
    direction_ = -1;
  }
  u32 count() const { return count_; }

 private:
  u32 count_ = 0;
  float last_ = 0;
  bool has_last_ = false;
  s32 direction_ = 0;
};

// Returns the position of the first peak with at least this index, or the number of peaks if there is none.
template <u32 kLimit>
u32 first_peak_from(const ValueRing<Peak, kLimit>& peaks, u32 index) {
  u32 i = 0;
  while (i < peaks.count() && peaks[i].index < index) ++i;
  return i;
}

constexpr u32 kMaxPeaks = 50;
struct PeakRange {  // positions in a ring
  u32 begin = 0, end = 0;
};

// Thins out the peaks from position `first` of the ring on: removes those with a larger peak at most `window` samples
// away, and those with a sample number (Peak::index) below `lower`. Returns the range of the remaining peaks with a
// sample number below `upper`.
template <u32 kLimit>
PeakRange tachogram_beat_merge(ValueRing<Peak, kLimit>& ring, u32 first, u32 window, u32 lower, u32 upper) {
  const u32 count = ring.count() - first;
  const auto peak = [&](u32 position) -> Peak& { return ring[first + position]; };
  std::array<u8, kLimit> by_value;
  std::array<bool, kLimit> stays;
  for (u32 i = 0; i < count; ++i) by_value[i] = static_cast<u8>(i);
  stays.fill(true);
  sort_recursive_f32(std::span(by_value).first(count),
                     [&](u8 a, u8 b) { return peak(a).value > peak(b).value; });

  for (u32 i = 0; i < count; ++i) {
    const u32 at = by_value[i], index = peak(at).index;
    if (!stays[at]) continue;
    for (u32 k = at; k-- && peak(k).index + window >= index;) stays[k] = false;
    for (u32 k = at + 1; k < count && peak(k).index <= index + window; ++k) stays[k] = false;
  }

  PeakRange merged{first, first};
  u32 kept = first;
  for (u32 i = 0; i < count; ++i) {
    if (!stays[i] || peak(i).index < lower) continue;
    if (peak(i).index < upper) merged.end = kept + 1;
    ring[kept++] = peak(i);
  }
  ring.keep_oldest(kept);
  return merged;
}

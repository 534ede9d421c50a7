// Adds up the burn-in statistics of frames, each with its weight, until the processor (processor/processor.h) adds the
// sums to the panel's history.
#pragma once
#include "display/burnin/processor/processor.h"

// The statistics of a frame: one byte for each subpixel, ordered by colour and row
using BicFrameStatistics = std::array<IoMemory, 3>;

// Returns how much of the sums' capacity is used, in frames. A frame that was displayed for less than a second counts
// less than one.
inline double used_capacity_in_frames(u32 frames, double seconds) {
  return std::min<double>(frames, seconds);
}

class BicAccumulator {
 public:
  // kSbim: sums for the host, in which each frame counts half, so that twice as many frames fit.
  enum Kind : u8 { kMain, kSbim };

  // Returns GXV_NO_MEMORY if there is no room for any frames.
  GXVStatus accum_alloc(Kind kind, u32 sample_bits, const std::array<u32, 3>& widths, u32 height);
  void free() { usage.memory.iomem_free(); }
  bool is_allocated() const { return static_cast<bool>(usage.memory); }

  void add(const BicFrameStatistics& captures, std::array<float, 3> weights, double for_seconds);
  void reset() {
    count = 0;
    seconds = 0;
  }
  // Returns how many frames can be added before a sum overflows, if each frame is displayed for a second and adds at
  // most `max_frame_increment`.
  u64 capacity(double max_frame_increment) const;
  bool is_full(double max_frame_increment) const {
    return used_capacity_in_frames(count, seconds) >= static_cast<double>(capacity(max_frame_increment));
  }
  u32 highest_sum(u32 channel) const;  // the highest sample of a colour

  BicExposureSums usage;
  u32 count = 0;       // number of frames in the sums
  double seconds = 0;  // total time for which these frames were displayed
  u32 sample_bits = 16;

 private:
  template <typename Sample>
  std::span<Sample> samples(u32 channel) const;
  struct Weight;
  template <typename Sample>
  void add_rows(u32 channel, u32 first, u32 rows, const IoMemory& capture, const Weight& weight);

  Kind kind_ = kMain;
  std::array<u32, 3> widths_{};
  u32 height_ = 0;
  // Added to the values of the next frame before they are rounded down (see `add`); 32 fractional bits.
  u32 rounding_ = 1 << 31;
};

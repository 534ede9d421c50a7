// Adds up statistics frames, each with a weight, until the processor takes them into the history.
#pragma once
#include "display/burnin/processor/processor.h"

// What the hardware writes of a frame: a byte for each subpixel, colour after colour and row by row.
using BicCaptures = std::array<IoMemory, 3>;

// How much frames fill a sum: each counts as one, but less if they were not there for a second.
inline double bic_fill(u32 frames, double seconds) { return std::min<double>(frames, seconds); }

class BicAccumulator {
 public:
  enum Kind : u8 { kMain, kSbim };  // SBIM frames count half

  // GXV_NO_MEMORY: it has no room for frames.
  GXVStatus accum_alloc(Kind kind, u32 sample_bits, const std::array<u32, 3>& widths, u32 height);
  void free() { usage.memory.iomem_free(); }
  bool is_allocated() const { return static_cast<bool>(usage.memory); }

  void add(const BicCaptures& captures, std::array<float, 3> weights, double for_seconds);
  void reset() {
    count = 0;
    seconds = 0;
  }
  u64 capacity(double max_frame_increment) const;  // frames of a second
  bool is_full(double max_frame_increment) const {
    return bic_fill(count, seconds) >= static_cast<double>(capacity(max_frame_increment));
  }
  u32 highest(u32 channel) const;  // sample

  BicUsage usage;
  u32 count = 0;       // of frames
  double seconds = 0;  // for which they were on the glass
  u32 sample_bits = 16;

 private:
  template <typename Sample>
  std::span<Sample> samples(u32 channel) const;
  struct Weight;
  template <typename Sample>
  void add_channel(u32 channel, const IoMemory& capture, const Weight& weight);

  Kind kind_ = kMain;
  std::array<u32, 3> widths_{};
  u32 height_ = 0;
  u32 rounding_ = 1 << 31;  // the part of a unit that the next frame rounds up from; 0.32
};

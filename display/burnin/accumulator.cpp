#include "display/burnin/accumulator.h"

#include <cmath>

// A factor for bytes, stored in 24 bits. It may be very small or large, because frames are displayed for moments or for
// hours, and their light may be weak. So the number of fractional bits depends on the factor.
struct BicAccumulator::Weight {
  static constexpr int kWeightBits = 24;

  Weight(double weight, u32 rounding) {
    const int bits = std::clamp(std::ilogb(weight) + 1, 0, kWeightBits);  // number of integer bits
    shift = static_cast<u32>(kWeightBits - bits);
    factor = static_cast<u32>(std::min(std::ldexp(weight, kWeightBits - bits), 0x1p24 - 1));
    offset = static_cast<u32>(u64{rounding} << shift >> 32);
  }

  u32 factor, shift, offset;
};

namespace {
// Adds values and saturates the sums, because a frame may be displayed for hours.
template <typename Sample, typename Weight>
void add_values(Sample* __restrict sums, const u8* __restrict values, std::size_t count, Weight weight) {
  const auto add = [weight](u32 sum, u32 value) {
    const u32 next = sum + ((weight.factor * value + weight.offset) >> weight.shift);
    if constexpr (sizeof(Sample) == 2)
      return static_cast<Sample>(std::min(next, 0xFFFFu));
    else
      return static_cast<Sample>(next < sum ? ~0u : next);
  };
  constexpr std::size_t kStepSize = 16;  // the size of a step that lets the compiler use vector instructions
  for (; count >= kStepSize; count -= kStepSize, sums += kStepSize, values += kStepSize)
    for (std::size_t i = 0; i < kStepSize; ++i) sums[i] = add(sums[i], values[i]);
  for (std::size_t i = 0; i < count; ++i) sums[i] = add(sums[i], values[i]);
}
}  // namespace

GXVStatus BicAccumulator::accum_alloc(Kind kind, u32 bits, const std::array<u32, 3>& widths, u32 height) {
  constexpr u32 kAlignment = 128;
  u32 size = 0;
  for (u32 channel = 0; channel < widths.size(); ++channel) {
    usage.offsets[channel] = size;
    size += (widths[channel] * bits / 8 * height + kAlignment - 1) / kAlignment * kAlignment;
  }
  kind_ = kind;
  sample_bits = bits;
  widths_ = widths;
  height_ = height;
  reset();
  const GXVStatus status = iomem_alloc(usage.memory, size);
  if (status == GXV_OK) usage.memory.invalidate_cache();
  return status;
}

u64 BicAccumulator::capacity(double max_frame_increment) const {
  if (max_frame_increment <= 0) return 0;
  const u64 frames = static_cast<u64>(static_cast<double>(u64{1} << sample_bits) / max_frame_increment);
  return kind_ == kSbim ? 2 * frames : frames;
}

template <typename Sample>
std::span<Sample> BicAccumulator::samples(u32 channel) const {
  const auto bytes =
      usage.memory.bytes().subspan(usage.offsets[channel], widths_[channel] * height_ * sizeof(Sample));
  return {reinterpret_cast<Sample*>(bytes.data()), bytes.size() / sizeof(Sample)};
}

template <typename Sample>
void BicAccumulator::add_rows(u32 channel, u32 first, u32 rows, const IoMemory& capture,
                              const Weight& weight) {
  const u32 width = widths_[channel];
  const auto sums = samples<Sample>(channel).subspan(first * width, rows * width);
  if (!count) std::ranges::fill(sums, 0);
  add_values(sums.data(), capture.bytes().data() + first * width, sums.size(), weight);
}

// Adds the weighted statistics of a frame to the sums. The sums are integers, but most weighted values are below 1. So
// each frame uses another rounding offset, and the rounding errors cancel out over many frames.
//
// Meanwhile, the hardware may already replace the statistics with those of the next frame, row by row. It needs most of
// a frame's time for that. This function adds the rows of all colours together, from the top, so it stays ahead.
void BicAccumulator::add(const BicFrameStatistics& captures, std::array<float, 3> weights,
                         double for_seconds) {
  constexpr u32 kGoldenRatio = 0x9E37'79B9, kRows = 8;
  const double scale = kind_ == kSbim ? for_seconds / 2 : for_seconds;
  const auto weight = [&](u32 channel) { return Weight(weights[channel] * scale, rounding_); };
  const Weight factors[] = {weight(0), weight(1), weight(2)};
  for (const IoMemory& capture : captures) capture.invalidate_cache();
  for (u32 row = 0; row < height_; row += kRows)
    for (u32 channel = 0; channel < captures.size(); ++channel) {
      const u32 rows = std::min(kRows, height_ - row);
      if (sample_bits == 32)
        add_rows<u32>(channel, row, rows, captures[channel], factors[channel]);
      else
        add_rows<u16>(channel, row, rows, captures[channel], factors[channel]);
    }
  usage.memory.clean_cache();
  rounding_ += kGoldenRatio;
  ++count;
  seconds += for_seconds;
}

u32 BicAccumulator::highest_sum(u32 channel) const {
  if (!count) return 0;
  return std::ranges::max(samples<u16>(channel));
}

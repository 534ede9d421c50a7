#include "display/burnin/accumulator.h"

#include <cmath>
#include <limits>

namespace {
// A frame may stand for two minutes, so a sum can be full before its time; then it stays there.
template <typename Sample>
void add_row(std::span<Sample> sums, const u8* values, u32 weight) {
  constexpr u32 kMost = std::numeric_limits<Sample>::max();
  for (Sample& sum : sums) {
    const u32 increment = (weight * *values++ + 0x80) >> 8;
    sum = increment > kMost - sum ? static_cast<Sample>(kMost) : static_cast<Sample>(sum + increment);
  }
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
  count = 0;
  const GXVStatus status = iomem_alloc(usage.memory, size);
  if (status == GXV_OK) usage.memory.invalidate();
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
void BicAccumulator::add_channel(u32 channel, const BicCapture& capture, u32 weight, BicRows rows) {
  const auto sums = samples<Sample>(channel);
  if (!count) std::ranges::fill(sums, 0);
  const u32 width = widths_[channel];
  for (u32 row = 0; row < rows.count; ++row)
    add_row(sums.subspan((rows.first + row) * width, width),
            capture.memory.bytes().data() + row * capture.stride, weight);
}

void BicAccumulator::add(const BicCaptures& captures, std::array<float, 3> weights, BicRows rows) {
  for (u32 channel = 0; channel < captures.size(); ++channel) {
    const BicCapture& capture = captures[channel];
    capture.memory.invalidate();
    const float half = kind_ == kSbim ? 0.5f : 1;
    const u32 weight = static_cast<u32>(std::floor(weights[channel] * half * 256 + 0.5f));
    sample_bits == 32 ? add_channel<u32>(channel, capture, weight, rows)
                      : add_channel<u16>(channel, capture, weight, rows);
  }
  usage.memory.clean();
  ++count;
}

u32 BicAccumulator::highest(u32 channel) const {
  if (!count) return 0;
  return std::ranges::max(samples<u16>(channel));
}

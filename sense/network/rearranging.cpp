#include "sense/network/rearranging.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace {
using Extents = std::array<u32, 5>;

Extents extents_of(const nn_blob& blob) {
  return {blob.shape.width, blob.shape.height, blob.shape.channels, blob.shape.n_batch, blob.shape.seq_len};
}

// Product of the dimensions from `begin` to before `end`.
std::size_t product(const Extents& extents, s32 begin, s32 end) {
  std::size_t result = 1;
  for (s32 i = begin; i < end; ++i) result *= extents[static_cast<u32>(i)];
  return result;
}
}  // namespace

void nn_permute::run(u64*, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const nn_blob &output = tops[0], &input = bottoms[0];
  const Extents in = extents_of(input), out = extents_of(output);
  std::array<std::size_t, 5> steps{};  // step width in the output for each axis of the input
  for (s32 axis = 0; axis < 5; ++axis)
    steps[static_cast<u32>(axes_[static_cast<u32>(axis)])] += product(out, 0, axis);

  const float* from = input.data;
  for (u32 s = 0; s < in[kSequence]; ++s)
    for (u32 n = 0; n < in[kBatch]; ++n)
      for (u32 c = 0; c < in[kChannels]; ++c)
        for (u32 h = 0; h < in[kHeight]; ++h) {
          float* to = output.data + s * steps[kSequence] + n * steps[kBatch] + c * steps[kChannels] +
                      h * steps[kHeight];
          for (u32 w = 0; w < in[kWidth]; ++w, to += steps[kWidth]) *to = *from++;
        }
}

void nn_concatenation::run(u64*, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const nn_blob& output = tops[0];
  const Extents out = extents_of(output);
  const s32 rank = out[kSequence] > 1 ? 5 : 4, counted = axis_ < 0 ? axis_ + rank : axis_;
  const s32 axis = from_outer_ ? rank - 1 - counted : counted;
  const bool is_valid = axis >= kWidth && axis <= kSequence;
  // The inputs are copied one after the other even if the axis is invalid: completely if it is too large, or only the
  // first row of each input if it is negative.
  if (!is_valid) std::printf("Invalid axis");
  if (!output.data) return;

  const s32 behind_axis = std::clamp(axis + 1, 1, 5);
  const std::size_t rows = is_valid ? product(out, behind_axis, 5) : 1,
                    out_block = product(out, 0, behind_axis);
  float* to = output.data;
  for (u32 i = 0; i < bottoms.count; ++i) {
    const nn_blob& input = bottoms[i];
    if (!input.data) continue;
    const std::size_t block = product(extents_of(input), 0, behind_axis);
    for (std::size_t row = 0; row < rows; ++row)
      std::copy_n(input.data + row * block, block, to + row * out_block);
    to += block;
  }
}

void nn_slice::run(u64*, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const nn_blob &output = tops[0], &input = bottoms[0];
  s32 start = start_;
  if (start_from_input_) {
    if (bottoms.count < 2) {
      std::printf("Insufficient bottom blobs");
      return;
    }
    start = static_cast<s32>(std::round(bottoms[1].data[0]));
  }
  if (!output.data || !input.data || axis_ < kWidth || axis_ > kSequence) return;

  const Extents in = extents_of(input), out = extents_of(output);
  const s32 extent = static_cast<s32>(in[static_cast<u32>(axis_)]);
  if (step_ < 0) start = (start ? start : extent) - 1;
  if (start >= extent) {
    if (step_ >= 0) return;
    start = extent - 1;
  }
  if (start < 0) start += extent;

  const std::size_t block = product(in, 0, axis_), rows = product(out, axis_ + 1, 5);
  const u32 count = out[static_cast<u32>(axis_)];
  float* to = output.data;
  for (std::size_t row = 0; row < rows; ++row) {
    const float* from = input.data + (row * static_cast<u32>(extent) + static_cast<u32>(start)) * block;
    for (u32 i = 0; i < count; ++i, from += step_ * static_cast<std::ptrdiff_t>(block)) {
      if (block == 1) {
        *to++ = *from;
      } else {
        to = std::copy_n(from, block, to);
      }
    }
  }
}

void nn_crop::run(u64*, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const nn_blob &output = tops[0], &input = bottoms[0];
  if (!output.data || !input.data) {
    std::printf("Blob of wrong type");
    return;
  }
  for (u32 channel = 0; channel < input.items * input.channels; ++channel) {
    const float* from =
        input.data + (std::size_t{channel} * input.height + offset_h_) * input.width + offset_w_;
    float* to = output.data + std::size_t{channel} * output.height * output.width;
    for (u32 row = 0; row < output.height; ++row, from += input.width)
      to = std::copy_n(from, output.width, to);
  }
}

void nn_channel_concatenation::run(u64*, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const nn_rows rows = nn_rows_of(tops[0], by_last_axis_);
  float* to = tops[0].data;
  for (u32 i = 0; i < bottoms.count; ++i) {
    const nn_blob& input = bottoms[i];
    const nn_rows from = nn_rows_of(input, by_last_axis_);
    const bool takes_some = i == 0 && first_channels_ && !by_last_axis_;
    const u64 taken = takes_some ? u64{first_channels_} * input.width * input.height : from.inner;
    for (u64 row = 0; row < from.outer; ++row) {
      const float* const source = input.data + row * from.inner;
      if (source != to + row * rows.inner) std::copy_n(source, taken, to + row * rows.inner);
    }
    to += taken;
  }
}

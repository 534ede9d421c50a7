#include "sense/network/convolution.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "sense/network/activation.h"
#include "sense/network/products.h"

namespace {
constexpr u32 kMaxColumns = 4,
              kPackedColumnSize = 48;  // kPackedColumnSize: values per column; the stack has no room for more

// The input values for some output columns, stored column by column in the order of the weights. Positions outside the
// input are stored as 0, so that the summation needs no range checks.
class PackedColumns {
 public:
  PackedColumns(const float* item, const nn_blob& input, u32 kernel)
      : item_(item), width_(input.width), kernel_(kernel) {}

  // `position` is the input position of the first tap; it may be outside the input.
  void pack(u32 column, s32 position, u32 begin, u32 count) {
    float* to = values_ + column * kPackedColumnSize;
    u32 channel = begin / kernel_, tap = begin % kernel_;
    for (u32 taps; count; count -= taps, to += taps, tap = 0, ++channel) {
      taps = std::min(kernel_ - tap, count);
      pack_taps(item_ + std::size_t{channel} * width_, position + static_cast<s32>(tap), taps, to);
    }
  }
  const float* values() const { return values_; }

 private:
  void pack_taps(const float* row, s32 position, u32 taps, float* to) const {
    const s32 width = static_cast<s32>(width_);
    if (position >= 0 && position + static_cast<s32>(taps) <= width) {
      for (u32 i = 0; i < taps; ++i) to[i] = row[position + static_cast<s32>(i)];
      return;
    }
    for (u32 i = 0; i < taps; ++i, ++position) to[i] = position >= 0 && position < width ? row[position] : 0;
  }

  const float* const item_;
  const u32 width_, kernel_;
  alignas(16) float values_[kMaxColumns * kPackedColumnSize];
};

// Calculates some columns of up to four output channels. If a column has too many input values for PackedColumns,
// several calls each add the products of `count` values, beginning with the value at index `begin`. All but the first
// call continue from the sums in `output`.
template <u32 kCount, typename Weight>
void add_to_output(const RowBlock<Weight>& rows, u32 begin, u32 count, const PackedColumns& columns,
                   float* output, u32 width, u32 channels) {
  std::array<Float4, 4> outputs{}, sums{};
  if (begin) {
    for (u32 k = 0; k < channels; ++k) std::memcpy(&outputs[k], output + k * width, kCount * sizeof(float));
    sums = transposed(outputs);
  }
  rows.template add_products<kCount>(begin, count, columns.values(), kPackedColumnSize, sums.data());
  outputs = transposed(sums);
  for (u32 k = 0; k < channels; ++k) std::memcpy(output + k * width, &outputs[k], kCount * sizeof(float));
}
}  // namespace

template <typename Weight>
void nn_convolution::convolve(const Weight* weights, const nn_blob& output, const nn_blob& input) const {
  const auto& [relu, tanh, kernel, kernel_h, padding, stride, stride_h, dilation] = parameters_;
  const s32 pad =
      nn_padding_compute(padding, input.width, 1, output.width, 1, stride, stride_h, kernel, kernel_h)
          .w.begin;
  const u32 row_length = input.channels * kernel;
  for (u32 item = 0; item < output.items; ++item) {
    PackedColumns columns(input.data + std::size_t{item} * input.channels * input.width, input, kernel);
    float* const out = output.data + std::size_t{item} * output.channels * output.width;
    for (u32 x = 0, step; x < output.width; x += step) {
      const u32 left = output.width - x;
      step = std::min(std::bit_floor(left), 4u);
      for (u32 begin = 0, count; begin < row_length; begin += count) {
        count = std::min(row_length - begin, kPackedColumnSize);
        for (u32 i = 0; i < step; ++i) columns.pack(i, static_cast<s32>(x + i) * stride - pad, begin, count);
        for (u32 channel = 0; channel < output.channels; channel += 4) {
          const RowBlock<Weight> rows(weights, row_length, channel, output.channels);
          auto add = add_to_output<1, Weight>;
          if (step == 4)
            add = add_to_output<4, Weight>;
          else if (step == 2)
            add = add_to_output<2, Weight>;
          add(rows, begin, count, columns, out + channel * output.width + x, output.width,
              std::min(output.channels - channel, 4u));
        }
      }
    }
  }
}

void nn_convolution::finish(const nn_blob& output) const {
  if (bias.data) {
    float* value = output.data;
    for (u32 item = 0; item < output.items; ++item)
      for (u32 channel = 0; channel < output.channels; ++channel)
        for (u32 x = 0; x < output.width; ++x) *value++ += bias.data[channel];
  }
  const u64 count = nn_blob_count(&output);
  if (parameters_.tanh) nn_tanh(output.data, count);
  if (parameters_.relu) nn_rectify(output.data, count);
}

void nn_convolution::run(u64*, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const nn_blob &output = tops[0], &input = bottoms[0];
  if (input.height != 1 || output.height != 1 || parameters_.kernel_h != 1 || parameters_.dilation > 1)
    return;
  if (weights_f32.data) {
    convolve(weights_f32.data, output, input);
  } else {
    convolve(weights_f16.data, output, input);
  }
  finish(output);
}

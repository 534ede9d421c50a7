#include "sense/network/dense.h"

#include "sense/network/activation.h"
#include "sense/network/products.h"

void nn_dense::look_up(const nn_rows& rows, float* out, const float* indices) const {
  const u32 inputs = parameters_.in_features;
  for (u64 row = 0; row < rows.outer; ++row, out += rows.inner) {
    const float wanted = indices[row] + (parameters_.round_index ? 0.5f : 0.f);
    const u32 index = wanted >= 1 ? static_cast<u32>(std::min(wanted, static_cast<float>(inputs - 1))) : 0;
    for (u32 k = 0; k < parameters_.out_features; ++k)
      out[k] = weights_f32.data[std::size_t{k} * inputs + index] + (parameters_.has_bias ? bias.data[k] : 0);
  }
}

template <typename Weight>
void nn_dense::multiply(const Weight* weights, const nn_blob& output, const nn_blob& input) const {
  const auto& [outputs, inputs, has_bias, activation, scaled, alpha, beta, prelu, lookup, round, by_last] =
      parameters_;
  const u32 input_step = input.width * input.height * input.channels,
            output_step = output.width * output.height * output.channels;
  for (u32 item = 0; item < input.items; ++item) {
    float* const out = output.data + std::size_t{item} * output_step;
    for (u32 row = 0; row < outputs; row += 4) {
      Float4 sums{};
      const RowBlock<Weight> rows(weights, inputs, row, outputs);
      rows.template add_products<1>(0, inputs, input.data + std::size_t{item} * input_step, 0, &sums);
      for (u32 k = 0; k < std::min(outputs - row, 4u); ++k) out[row + k] = sums[k];
    }
  }
}

void nn_dense::add_bias(const nn_rows& rows, float* out) const {
  for (u64 row = 0; row < rows.outer; ++row)
    for (u64 k = 0; k < rows.inner; ++k) *out++ += bias.data[k];
}

void nn_dense::activate(const nn_rows& rows, float* out, u64 count) const {
  if (parameters_.activation == nn_dense_parameters::rectifier) nn_rectify(out, count);
  if (parameters_.activation == nn_dense_parameters::leaky_rectifier) {
    for (u64 i = 0; i < count; ++i)
      if (out[i] < 0) out[i] *= 0.25f;
  }
  if (parameters_.scaled_tanh) nn_tanh(out, count, parameters_.alpha, parameters_.beta);
  if (!parameters_.prelu) return;
  const float* const slopes = bias.data + rows.inner;
  for (u64 row = 0; row < rows.outer; ++row, out += rows.inner)
    for (u64 k = 0; k < rows.inner; ++k)
      if (out[k] < 0) out[k] *= slopes[k];
}

void nn_dense::run(u64*, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const nn_blob &output = tops[0], &input = bottoms[0];
  const nn_rows rows = nn_rows_of(output, parameters_.by_last_axis);
  if (parameters_.lookup) {
    look_up(rows, output.data, input.data);
  } else {
    if (weights_f32.data) {
      multiply(weights_f32.data, output, input);
    } else {
      multiply(weights_f16.data, output, input);
    }
    if (parameters_.has_bias) add_bias(rows, output.data);
  }
  activate(rows, output.data, nn_blob_count(&output));
}

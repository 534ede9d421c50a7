#include "sense/network/normalisation.h"

#include <cmath>
#include <cstdio>

#include "sense/network/activation.h"

void nn_batch_normalization::run(u64*, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const nn_blob &output = tops[0], &input = bottoms[0];
  for (const nn_blob* const blob : {&output, &input})
    if (!blob->data) std::printf("Blob of wrong type");
  if (input.channels != norm_channels_ || output.channels != norm_channels_) {
    std::printf("BN: Invalid K dimension %d / %d / %d", norm_channels_, input.channels, output.channels);
  }
  const auto* const coefficients =
      bottoms.count >= 2 ? reinterpret_cast<const Coefficients*>(bottoms[1].data) : batchnorm_coefs.data;
  if (!coefficients)
    std::printf("batchnorm_coefs is neither provided as a second input nor set as kernel property");
  if (!coefficients || !output.data || !input.data) return;

  const u32 size = output.width * output.height;
  for (u32 item = 0; item < output.items; ++item) {
    const float* const in = input.data + std::size_t{item} * input.width * input.height * input.channels;
    float* const out = output.data + std::size_t{item} * size * output.channels;
    for (u32 k = 0; k < norm_channels_; ++k) {
      const auto [gamma, beta, mean, d] = coefficients[k];
      const float scale = 1 / d;
      for (u32 i = k * size; i < (k + 1) * size; ++i) out[i] = beta + gamma * ((in[i] - mean) * scale);
    }
    if (relu_) nn_rectify(out, norm_channels_ * size);
    if (tanh_) nn_tanh(out, norm_channels_ * size);
  }
}

// `step` is the distance between channels.
void nn_softmax::normalise_channels(const float* in, float* out, u32 channels, std::size_t step) const {
  float largest = in[0], sum = 0;
  for (u32 c = 1; c < channels; ++c)
    if (in[c * step] > largest) largest = in[c * step];
  for (u32 c = 0; c < channels; ++c) {
    const float share = std::exp(in[c * step] - largest);
    sum += share;
    if (!log_) out[c * step] = share;
  }
  const float whole = log_ ? static_cast<float>(std::log(double{sum})) : sum;
  for (u32 c = 0; c < channels; ++c)
    out[c * step] = log_ ? in[c * step] - largest - whole : out[c * step] / whole;
}

void nn_softmax::run(u64*, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const nn_blob &output = tops[0], &input = bottoms[0];
  if (!log_ && (mode_ == sigmoid || mode_ == hard_sigmoid)) {
    const auto function = mode_ == sigmoid ? nn_sigmoid : nn_hard_sigmoid;
    const u64 count = nn_blob_count(&output);
    for (u64 i = 0; i < count; ++i) output.data[i] = function(input.data[i]);
    return;
  }
  const nn_rows rows = nn_rows_of(input, by_last_axis_);
  const u32 positions = by_last_axis_ ? 1 : input.width * input.height;
  const u32 channels = static_cast<u32>(rows.inner) / positions;
  for (u64 row = 0; row < rows.outer; ++row)
    for (u32 p = 0; p < positions; ++p)
      normalise_channels(input.data + row * rows.inner + p, output.data + row * rows.inner + p, channels,
                         positions);
}

void nn_residual_addition::run(u64*, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const float *const a = bottoms[0].data, *const b = bottoms[1].data;
  float* const out = tops[0].data;
  const u64 count = nn_blob_count(&tops[0]);
  for (u64 i = 0; i < count; ++i) {
    const float sum = a[i] + b[i];
    out[i] = sum >= 0 ? sum : 0;
  }
}

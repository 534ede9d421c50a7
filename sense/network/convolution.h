// Convolution along the width.
#pragma once
#include "sense/network/layer.h"
#include "sense/network/padding.h"
#include "sense/network/vectors.h"

struct nn_convolution_parameters {
  bool relu = false, tanh = false;  // applied to the sum, tanh first
  u32 kernel_w = 3, kernel_h = 3;
  nn_padding padding;
  s16 stride_w = 1, stride_h = 1, dilation = 1;
};

class nn_convolution : public nn_layer {
 public:
  explicit nn_convolution(const nn_convolution_parameters& parameters = {}) : parameters_(parameters) {}

  // Weights: tables of [output channel][input channel][tap]. If both contain data, `weights_f32` is used. The bias is
  // optional.
  nn_view<float> weights_f32;
  nn_view<half> weights_f16;
  nn_view<float> bias;

  // Writes nothing if the input, the output or the kernel has a height other than 1, or if there is a dilation: only
  // convolutions along the width are supported.
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  template <typename Weight>
  void convolve(const Weight* weights, const nn_blob& output, const nn_blob& input) const;
  void finish(const nn_blob& output) const;

  const nn_convolution_parameters parameters_;
};

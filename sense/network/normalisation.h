// Layers that normalise values, or combine them with each other.
#pragma once
#include "sense/network/layer.h"

// Calculates gamma * (x - mean) / d + beta with separate coefficients for each channel.
class nn_batch_normalization : public nn_layer {
 public:
  struct Coefficients {
    float gamma, beta, mean, d;
  };
  explicit nn_batch_normalization(u32 norm_channels = 0, bool relu = false, bool tanh = false)
      : norm_channels_(norm_channels), relu_(relu), tanh_(tanh) {}

  nn_view<Coefficients> batchnorm_coefs;  // ignored if a second input blob provides the coefficients

  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  const u32 norm_channels_;
  const bool relu_, tanh_;
};

// Softmax over the channels, or a sigmoid function of each value.
class nn_softmax : public nn_layer {
 public:
  enum Mode : u32 { softmax = 0, sigmoid = 1, hard_sigmoid = 2 };
  explicit nn_softmax(Mode mode = softmax, bool log = false, bool by_last_axis = false)
      : mode_(mode), log_(log), by_last_axis_(by_last_axis) {}
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  void normalise_channels(const float* in, float* out, u32 channels, std::size_t step) const;

  const Mode mode_;
  const bool log_;  // returns the logarithm of the softmax
  const bool by_last_axis_;
};

// Adds two blobs and replaces negative results by 0.
class nn_residual_addition : public nn_layer {
 public:
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;
};

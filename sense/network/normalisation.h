// Layers that weigh values against each other, or against what is usual for them.
#pragma once
#include "sense/network/layer.h"

// gamma * (x - mean) / d + beta, with numbers of each channel's own.
class nn_batch_normalization : public nn_layer {
 public:
  struct Coefficients {
    float gamma, beta, mean, d;
  };
  explicit nn_batch_normalization(u32 norm_channels = 0, bool relu = false, bool tanh = false)
      : norm_channels_(norm_channels), relu_(relu), tanh_(tanh) {}

  nn_view<Coefficients> batchnorm_coefs;  // a second bottom goes before it

  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  const u32 norm_channels_;
  const bool relu_, tanh_;
};

// Shares of a whole among the channels, or logistic functions of each value.
class nn_softmax : public nn_layer {
 public:
  enum Mode : u32 { softmax = 0, logistic = 1, hard_logistic = 2 };
  explicit nn_softmax(Mode mode = softmax, bool log = false, bool by_last_axis = false)
      : mode_(mode), log_(log), by_last_axis_(by_last_axis) {}
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  void share_out(const float* in, float* out, u32 channels, std::size_t step) const;

  const Mode mode_;
  const bool log_;  // of the shares
  const bool by_last_axis_;
};

// The sum of two blobs, or 0 where that is negative.
class nn_residual_addition : public nn_layer {
 public:
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;
};

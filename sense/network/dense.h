// A fully connected layer. Each output is a weighted sum of all inputs. In lookup mode, the input is the index of a
// column in the table of weights, and the outputs are the values of this column.
#pragma once
#include "sense/network/layer.h"
#include "sense/network/vectors.h"

struct nn_dense_parameters {
  u32 out_features = 1, in_features = 1;
  bool has_bias = true;
  enum Activation : u32 { none, rectifier, leaky_rectifier } activation = none;
  bool scaled_tanh = false;  // alpha * tanh(beta * x)
  float alpha = 1, beta = 1;
  bool prelu = false;  // outputs below 0 are multiplied by individual slopes
  bool lookup = false, round_index = false;
  bool by_last_axis = false;
};

class nn_dense : public nn_layer {
 public:
  explicit nn_dense(const nn_dense_parameters& parameters = {}) : parameters_(parameters) {}

  // Tables of [output][input]. If both tables contain data, `weights_f32` is used.
  nn_view<float> weights_f32;
  nn_view<half> weights_f16;
  nn_view<float> bias;  // a value for each output, then the slope of each output if `prelu` is set

  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  void look_up(const nn_rows& rows, float* out, const float* indices) const;
  template <typename Weight>
  void multiply(const Weight* weights, const nn_blob& output, const nn_blob& input) const;
  void add_bias(const nn_rows& rows, float* out) const;
  void activate(const nn_rows& rows, float* out, u64 count) const;

  nn_dense_parameters parameters_;
};

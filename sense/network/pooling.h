// Pooling over width and height: the mean, the maximum or the Euclidean norm of all values in a window.
#pragma once
#include "sense/network/layer.h"
#include "sense/network/padding.h"

struct nn_pooling_parameters {
  enum Type : u32 { average, maximum, l2 } pool_type = average;  // unknown types write nothing
  u32 kernel_w = 3, kernel_h = 3, stride_w = 1, stride_h = 1;
  bool exclude_pad = false;  // the mean ignores the padding instead of counting it as zeros
  nn_padding padding;
  // `channel_count` 0: all channels of the output.
  u16 in_channel_offset = 0, out_channel_offset = 0, channel_count = 0;
};

class nn_pooling : public nn_layer {
 public:
  explicit nn_pooling(const nn_pooling_parameters& parameters = {}) : parameters_(parameters) {}
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  struct Window;
  float pool(const Window& window) const;
  float average(const Window& window) const;

  const nn_pooling_parameters parameters_;
};

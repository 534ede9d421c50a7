// A blob that owns its values, and a function that runs a layer with such blobs.
#pragma once
#include <initializer_list>
#include <vector>

#include "sense/network/layer.h"

struct Tensor {
  Tensor(const nn_extents& e, std::vector<float> given = {}) : values(std::move(given)) {
    values.resize(std::size_t{e.width} * e.height * e.channels * e.n_batch * e.seq_len + spare, -77);
    nn_blob_set(&blob, e.width, e.height, e.channels, e.n_batch, e.seq_len, values.data());
  }
  std::vector<float> result() const { return {blob.data, blob.data + nn_blob_count(&blob)}; }

  static constexpr std::size_t spare =
      4096;  // number of further values, since recurrent layers use the memory after their output
  std::vector<float> values;
  nn_blob blob{};
};

inline void run(nn_layer& layer, std::initializer_list<Tensor*> tops,
                std::initializer_list<Tensor*> bottoms) {
  const auto list = [](std::initializer_list<Tensor*> tensors) {
    nn_blob_list blobs{};
    for (Tensor* const tensor : tensors) blobs.blobs[blobs.count++] = &tensor->blob;
    return blobs;
  };
  u64 context = 0;
  layer.run(&context, list(tops), list(bottoms));
}

inline std::vector<float> arithmetic_sequence(std::size_t count, float first = 0, float step = 1) {
  std::vector<float> values(count);
  for (std::size_t i = 0; i < count; ++i) values[i] = first + step * static_cast<float>(i);
  return values;
}

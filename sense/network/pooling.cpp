#include "sense/network/pooling.h"

#include <algorithm>
#include <cmath>

// The window's position on one axis. At the end of the input, the window is cut off so that it includes at most as much
// padding as there is at the beginning.
struct InputRange {
  InputRange(u32 at, u32 stride, u32 kernel, s32 pad, u32 extent)
      : from(static_cast<s32>(at * stride) - pad),
        to(std::min(from + static_cast<s32>(kernel), static_cast<s32>(extent) + pad)),
        first(std::max(from, 0)),
        end(std::min(to, static_cast<s32>(extent))) {}
  s32 size() const { return to - from; }

  s32 from, to, first, end;  // the window with the padding (`from`, `to`) and without it (`first`, `end`)
};

struct nn_pooling::Window {
  const float* channel;
  u32 width;
  InputRange x, y;

  template <typename Function>
  void for_each(Function function) const {
    for (s32 row = y.first; row < y.end; ++row)
      for (s32 column = x.first; column < x.end; ++column)
        function(channel[row * static_cast<s32>(width) + column]);
  }
};

float nn_pooling::average(const Window& window) const {
  float sum = 0;
  s32 values = 0;
  window.for_each([&](float value) {
    sum += value;
    ++values;
  });
  return sum * (1 / static_cast<float>(parameters_.exclude_pad ? values : window.x.size() * window.y.size()));
}

float nn_pooling::pool(const Window& window) const {
  if (parameters_.pool_type == nn_pooling_parameters::average) return average(window);
  if (parameters_.pool_type == nn_pooling_parameters::l2) {
    float squares = 0;
    window.for_each([&](float value) { squares += value * value; });
    return std::sqrt(std::max(squares, 0.0001f));
  }
  float largest = 0;
  bool is_first = true;
  window.for_each([&](float value) {
    if (is_first || value > largest) largest = value;
    is_first = false;
  });
  return largest;
}

void nn_pooling::run(u64*, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const nn_blob &output = tops[0], &input = bottoms[0];
  const auto& p = parameters_;
  if (p.pool_type > nn_pooling_parameters::l2) return;
  const nn_padding_2d pads =
      nn_padding_compute(p.padding, input.width, input.height, output.width, output.height, p.stride_w,
                         p.stride_h, p.kernel_w, p.kernel_h);
  const u32 channels = p.channel_count ? p.channel_count : output.channels;
  for (u32 item = 0; item < output.items; ++item) {
    for (u32 c = 0; c < channels; ++c) {
      const float* const in = input.data + std::size_t{item * input.channels + c + p.in_channel_offset} *
                                               input.width * input.height;
      float* out = output.data + std::size_t{item * output.channels + c + p.out_channel_offset} *
                                     output.width * output.height;
      for (u32 y = 0; y < output.height; ++y) {
        const InputRange rows(y, p.stride_h, p.kernel_h, pads.h.begin, input.height);
        for (u32 x = 0; x < output.width; ++x)
          *out++ =
              pool({in, input.width, InputRange(x, p.stride_w, p.kernel_w, pads.w.begin, input.width), rows});
      }
    }
  }
}

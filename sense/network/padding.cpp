#include "sense/network/padding.h"

#include <algorithm>

nn_padding_2d nn_padding_compute(const nn_padding& padding, s32 in_w, s32 in_h, s32 out_w, s32 out_h,
                                 s32 stride_w, s32 stride_h, s32 kernel_w, s32 kernel_h) {
  const auto pads = [&](s32 in, s32 out, s32 stride, s32 kernel, nn_axis_padding given) -> nn_axis_padding {
    const s32 total = std::max((out - 1) * stride - in + kernel, 0), less = total / 2;
    switch (padding.pad_mode) {
      case nn_padding::same: return {less, total - less};
      case nn_padding::same_lower: return {total - less, less};
      case nn_padding::none: return {0, 0};
      default: return given;
    }
  };
  return {.w = pads(in_w, out_w, stride_w, kernel_w, {padding.pad_w_begin, padding.pad_w_end}),
          .h = pads(in_h, out_h, stride_h, kernel_h, {padding.pad_h_begin, padding.pad_h_end})};
}

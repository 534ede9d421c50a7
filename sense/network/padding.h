// How far the windows of convolution and pooling extend beyond the edges of their input.
#pragma once
#include "common/types.h"

struct nn_padding {
  enum Mode : s16 {
    explicit_padding = 0,
    same = 1,  // as much as the output's size requires, half on each side; if odd, one more at the end
    none = 2,
    same_lower = 4,  // like `same`, but if odd, one more at the beginning
  };
  s16 pad_mode = same;  // `explicit_padding` uses the explicit padding below
  s16 pad_w_begin = 0, pad_w_end = 0, pad_h_begin = 0, pad_h_end = 0;
};

struct nn_axis_padding {
  s32 begin, end;
};
struct nn_padding_2d {
  nn_axis_padding w, h;
};
nn_padding_2d nn_padding_compute(const nn_padding& padding, s32 in_w, s32 in_h, s32 out_w, s32 out_h,
                                 s32 stride_w, s32 stride_h, s32 kernel_w, s32 kernel_h);

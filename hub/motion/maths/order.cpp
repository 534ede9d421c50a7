#include "hub/motion/maths/order.h"

#pragma GCC diagnostic ignored "-Wframe-larger-than="  // the motion run loop has a large enough stack

float nth_smallest(std::span<const float> values, u32 n) {
  float sorted[256];
  std::copy(values.begin(), values.end(), sorted);
  std::nth_element(sorted, sorted + n, sorted + values.size());
  return sorted[n];
}

// Operations that reduce an axis of a tensor to a single element.
#pragma once
#include "neural/engine/software/sw_engine.h"

namespace swe {

struct OpReduce {
  struct Parameters {
    u32 axis_count, axis;
  };
  static int Compute(const CQtxSwEngineJob::Config& req);
};

// Writes the index of the largest element along `axis`, or of the first one if several are equal. Ignores elements that
// are not above 0, and floating-point numbers that are not above the smallest normal number. If no element is left, the
// result is 0.
template <typename In, typename Out>
void ArgmaxOp(const CVrbTensor& in, const CVrbTensor& out, u32 axis);

}  // namespace swe

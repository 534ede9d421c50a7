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

// Writes the index of the largest element along `axis`, or of the first one if several are equal. The result is 0 if no
// element is larger than 0, or, for floating-point numbers, than the smallest normal number.
template <typename In, typename Out>
void ArgmaxOp(const CVrbTensor& in, const CVrbTensor& out, u32 axis);

}  // namespace swe

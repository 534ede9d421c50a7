// Operations that make one element of many, along an axis of a tensor.
#pragma once
#include "neural/engine/software/sw_engine.h"

namespace swe {

struct OpReduce {
  struct Parameters {
    u32 axis_count, axis;
  };
  static int Compute(const CQtxSwEngineJob::Config& req);
};

// Where the largest element is; the first of equal ones, and 0 if none is larger than the type's start value.
template <typename In, typename Out>
void ArgmaxOp(const CVrbTensor& in, const CVrbTensor& out, u32 axis);

}  // namespace swe

#include "neural/engine/software/reduction.h"

#include <limits>

#include "neural/framework/objects/logger.h"

namespace swe {
namespace {
enum LoopNode : u32 { kStart, kOuterLoop, kInnerLoop };

template <typename In>
constexpr In kInitialMaximum = 0;
template <>
constexpr float kInitialMaximum<float> = std::numeric_limits<float>::min();

template <typename In>
u32 find_largest(const u8* values, u32 count, u32 stride) {
  In largest = kInitialMaximum<In>;
  u32 found = 0;
  for (u32 i = 0; i < count; ++i, values += stride) {
    const In element = *reinterpret_cast<const In*>(values);
    if (!(element > largest)) continue;
    largest = element;
    found = i;
  }
  return found;
}
}  // namespace

template <typename In, typename Out>
void ArgmaxOp(const CVrbTensor& in, const CVrbTensor& out, u32 axis) {
  CProfileUtility& profiler = CQtxSwEngineMaster::Profiler();
  profiler.startNode(kStart);
  ZQM_ASSERT_TEXT(axis < kMaxDimensions, "i < (16)");
  const u32 count = in.shape.dimensions[axis], stride = in.shape.strides[axis];
  ZQM_ASSERT_TEXT(stride % sizeof(In) == 0, "reduce stride not a multiple of base type size");
  profiler.startNode(kOuterLoop);
  ZQM_ASSERT_TEXT(axis < out.shape.rank, "axes < outputDim");
  TensorIterator from(in.data, in.shape);
  for (TensorIterator to(out.data, out.shape); !to.is_at_end(); to.next()) {
    TensorIndex line = to.index();
    line.counters[axis] = 0;
    from.set(line);
    profiler.startNode(kInnerLoop);
    const u32 largest = find_largest<In>(&from.element<u8>(), count, stride);
    profiler.stopNode(kInnerLoop);
    to.element<Out>() = static_cast<Out>(largest);
  }
  profiler.stopNode(kOuterLoop);
  profiler.stopNode(kStart);
}

int OpReduce::Compute(const CQtxSwEngineJob::Config& req) {
  ZQM_ASSERT(req.numTensors == 2);
  const auto& parameters = *static_cast<const Parameters*>(req.parameters);
  const CVrbTensor &in = req.tensors[0], &out = req.tensors[1];
  ZQM_ASSERT_TEXT(parameters.axis_count == 1, "Reduce operaation only on 1 axes");
  ZQM_ASSERT_TEXT(parameters.axis < in.shape.rank, "Invalid axes");
  ZQM_ASSERT_TEXT(in.shape.rank == out.shape.rank, "input/output dimension should be equal");

  static constexpr struct {
    CVrbTensor::Type in, out;
    void (*compute)(const CVrbTensor&, const CVrbTensor&, u32);
  } kOperations[] = {{CVrbTensor::kInt8, CVrbTensor::kUint32, ArgmaxOp<s8, u32>},
                     {CVrbTensor::kUint8, CVrbTensor::kUint32, ArgmaxOp<u8, u32>},
                     {CVrbTensor::kUint32, CVrbTensor::kUint32, ArgmaxOp<u32, u32>},
                     {CVrbTensor::kFloat, CVrbTensor::kFloat, ArgmaxOp<float, float>}};
  for (const auto& operation : kOperations)
    if (operation.in == in.type && operation.out == out.type) {
      operation.compute(in, out, parameters.axis);
      return 0;
    }
  zqm_assertion_failed(__FILE_NAME__, __LINE__, "unsuppoorted reduce data types");
}

}  // namespace swe

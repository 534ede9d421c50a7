#include "neural/engine/software/sw_engine.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "neural/engine/software/reduction.h"
#include "neural/framework/tasks/native/test_tasks.h"

u64 IspTimeCodeGet() { return 0; }

namespace {
using Shape = sCVrbCmdProgramTensorShapeType;

template <typename Element>
Shape packed(std::initializer_list<u32> dimensions) {
  Shape shape{};
  u32 stride = sizeof(Element);
  for (const u32 dimension : dimensions) {
    shape.dimensions[shape.rank] = dimension;
    shape.strides[shape.rank++] = stride;
    stride *= dimension;
  }
  return shape;
}

struct SoftwareEngine : TaskTest {
  SoftwareEngine() : master({8, 8, 8}) {}

  // Runs the operation on one of the workers.
  template <typename In, typename Out>
  std::vector<Out> find_largest(std::vector<In> in, CVrbTensor::Type in_type, CVrbTensor::Type out_type,
                                const Shape& in_shape, const Shape& out_shape, u32 axis) {
    u32 size = 1;
    for (u32 i = 0; i < out_shape.rank; ++i) size *= out_shape.dimensions[i];
    std::vector<Out> out(size, 77);
    const swe::OpReduce::Parameters parameters{1, axis};
    _ksq_semaphore done;
    CQtxSwEngineJob* const job = master.allocate_job();
    job->config.operation = CQtxSwEngineJob::kReduction;
    job->config.parameters = &parameters;
    job->config.numTensors = 2;
    job->config.tensors[0] = {in.data(), in_type, in_shape};
    job->config.tensors[1] = {out.data(), out_type, out_shape};
    job->config.argument = &done;
    job->config.callback = [](void* waiting, int status) {
      EXPECT_EQ(status, 0);
      ignore(KSQ_semaphore_signal(static_cast<_ksq_semaphore*>(waiting)));
    };
    master.run(*job, next_worker++ % 8);
    ignore(KSQ_semaphore_wait(&done));
    return out;
  }

  CQtxSwEngineMaster master;
  u32 next_worker = 0;
};

TEST_F(SoftwareEngine, FindsTheFirstOfSeveralEqualMaxima) {
  EXPECT_EQ((find_largest<float, float>({3, -1, 7, 7}, CVrbTensor::kFloat, CVrbTensor::kFloat,
                                        packed<float>({4}), packed<float>({1}), 0)),
            std::vector<float>{2});
  EXPECT_EQ((find_largest<float, float>({-3, -1, NAN}, CVrbTensor::kFloat, CVrbTensor::kFloat,
                                        packed<float>({3}), packed<float>({1}), 0)),
            std::vector<float>{0});
  EXPECT_EQ((find_largest<s8, u32>({-3, -1, -2}, CVrbTensor::kInt8, CVrbTensor::kUint32, packed<s8>({3}),
                                   packed<u32>({1}), 0)),
            std::vector<u32>{0});
  EXPECT_EQ((find_largest<u8, u32>({1, 5, 5, 9, 0, 9}, CVrbTensor::kUint8, CVrbTensor::kUint32,
                                   packed<u8>({3, 2}), packed<u32>({1, 2}), 0)),
            (std::vector<u32>{1, 0}));
  EXPECT_EQ((find_largest<u8, u32>({}, CVrbTensor::kUint8, CVrbTensor::kUint32, packed<u8>({0, 2}),
                                   packed<u32>({0, 2}), 1)),
            std::vector<u32>{});
}

TEST_F(SoftwareEngine, FindsThePositionOfTheMaximumAlongAnyAxis) {
  std::mt19937 random(1);
  const u32 sizes[] = {3, 4, 5};
  std::vector<u32> in(3 * 4 * 5);
  for (u32& element : in) element = random() % 50;
  for (u32 axis = 0; axis < 3; ++axis) {
    SCOPED_TRACE(axis);
    u32 out_sizes[] = {3, 4, 5};
    out_sizes[axis] = 1;
    const auto out =
        find_largest<u32, u32>(in, CVrbTensor::kUint32, CVrbTensor::kUint32, packed<u32>({3, 4, 5}),
                               packed<u32>({out_sizes[0], out_sizes[1], out_sizes[2]}), axis);
    u32 next = 0;
    for (u32 k = 0; k < out_sizes[2]; ++k)
      for (u32 j = 0; j < out_sizes[1]; ++j)
        for (u32 i = 0; i < out_sizes[0]; ++i) {
          u32 at[] = {i, j, k}, best = 0, expected = 0;
          for (u32 n = 0; n < sizes[axis]; ++n) {
            at[axis] = n;
            const u32 element = in[at[0] + 3 * (at[1] + 4 * at[2])];
            if (element > best) {
              best = element;
              expected = n;
            }
          }
          EXPECT_EQ(out[next++], expected);
        }
  }
}

// Runs more jobs than the pool contains.
TEST_F(SoftwareEngine, ReturnsJobsToThePool) {
  for (u32 i = 0; i < 3 * CQtxSwEngineMaster::kMaxJobs; ++i)
    ASSERT_EQ((find_largest<u8, u32>({1, 2}, CVrbTensor::kUint8, CVrbTensor::kUint32, packed<u8>({2}),
                                     packed<u32>({1}), 0)),
              std::vector<u32>{1});
  for (u32 i = 0; i < CQtxSwEngineMaster::kMaxJobs; ++i) EXPECT_TRUE(master.allocate_job());
  EXPECT_FALSE(master.allocate_job());
}
}  // namespace

#include <gtest/gtest.h>

#include "hub/motion/maths/iir_filter.h"
#include "hub/motion/maths/low_pass.h"
#include "hub/motion/maths/order.h"
#include "hub/motion/maths/sample_window.h"
#include "hub/motion/maths/statistics.h"

namespace {
template <typename Window>
Window of(std::initializer_list<float> values) {
  Window window{};
  for (const float value : values) window.push(value);
  return window;
}

TEST(RingBuffer, KeepsTheNewestValues) {
  const auto ring = of<QVRRingBuffer<float, 3>>({1, 2, 3, 4});
  EXPECT_EQ(ring.at(0), 2);
  EXPECT_EQ(ring.newest(), 4);
  EXPECT_EQ(ring.minFrom(1), 3);
  EXPECT_EQ(ring.meanRange(1, 2), 3.5f);
}

TEST(RingBuffer, ComputesStatisticsOfVectors) {
  QVRRingBuffer<Vector3, 4> ring;
  for (const Vector3 v : {Vector3{9, 9, 9}, {1, 0, 4}, {3, 5, 4}, {5, 5, 4}, {3, 2, 4}}) ring.push(v);
  EXPECT_EQ(ring.mean(), (Vector3{3, 3, 4}));
  EXPECT_EQ(ring.variance(), (Vector3{2, 4.5f, 0}));
  EXPECT_EQ(ring.argMax(1, 0), 1u) << "the earlier of two";
  EXPECT_EQ(ring.maxOnAxis(0), 5);
  EXPECT_EQ(ring.minOnAxis(0), 1);
}

TEST(WindowStats, DoNotDriftOverManyValues) {
  auto few = of<QVRWindowStats<2>>({7});
  EXPECT_EQ(few.mean(), 7);
  EXPECT_EQ(few.variance(), 0);
  for (const float value : {1.f, 3.f, 5.f}) few.push(value);
  EXPECT_EQ(few.mean(), 4);
  EXPECT_EQ(few.variance(), 1);
  for (int i = 0; i < 100'000; ++i) few.push(static_cast<float>(i % 7) + 0.1f);
  few.push(4);
  few.push(6);
  EXPECT_FLOAT_EQ(few.variance(), 1);
}

TEST(SampleWindow, ComputesTimeDomainFeatures) {
  EXPECT_EQ(of<QVRSampleWindow<8>>({1, 3}).variance(), 0) << "of two samples";
  EXPECT_FLOAT_EQ(of<QVRSampleWindow<8>>({1, 2, 3}).variance(), 2.f / 3);

  QVRAxisWindows::Window window;
  for (int i = 0; i < 300; ++i) window.push(static_cast<float>((i * 101) % 256));
  const struct {
    u32 percent;
    float value;
  } cases[] = {{0, 0}, {10, 25}, {50, 127}, {90, 229}, {100, 255}};
  for (const auto [percent, value] : cases) EXPECT_EQ(window.percentile(percent), value) << percent;

  float features[5];
  of<QVRSampleWindow<4>>({0, 0, 0, 0}).timeFeatures(features);
  EXPECT_EQ(features[3], 1000);
  of<QVRSampleWindow<4>>({1, 5, 3, 7}).timeFeatures(features);
  const float expected[] = {3, 1, 3, std::sqrt(5.f) / 4, 2};
  for (u32 i = 0; i < 5; ++i) EXPECT_FLOAT_EQ(features[i], expected[i]) << i;
}

TEST(OrderStatistics, FindsMedians) {
  const struct {
    std::initializer_list<float> values;
    float median;
  } cases[] = {{{}, 0}, {{3}, 3}, {{4, 1, 3, 2}, 2.5f}, {{5, 1, 4}, 4}, {{9, 9, 9, 9, 2, 2, 1, 7, 3}, 5}};
  for (const auto& [values, median] : cases) {
    auto ring = of<QVRRingBuffer<float, 8>>(values);
    EXPECT_EQ(QVR_ring_median_last8(ring), median);
    EXPECT_EQ(QVR_ring_median(ring), median);
  }
}

TEST(OrderStatistics, KeepsEqualValuesInTheirOrder) {
  struct Pair {
    int index;
    float value;
  } pairs[] = {{0, 0.2f}, {1, 0.5f}, {2, 0.5f}, {3, 0.1f}};
  QVR_selection_sort(std::span<Pair>(pairs), [](Pair a, Pair b) { return a.value < b.value; });
  const int expected[] = {1, 2, 0, 3};
  for (u32 i = 0; i < 4; ++i) EXPECT_EQ(pairs[i].index, expected[i]);
}

TEST(Filters, AreInitializedByTheFirstValues) {
  QVRLowPassFilter3 low_pass;
  low_pass.configure(0.01f, 0.01f);
  const struct { float in, out; } cases[] = {{1, 1}, {3, 2}, {5, 3}, {5, 3 + 2 * 0.63212056f}};
  for (const auto [in, out] : cases) EXPECT_FLOAT_EQ(low_pass.update({in, in, in}).y, out);

  static constexpr float b[] = {0.25f, 0.5f, 0.25f}, a[] = {2, -1, 0.5f};
  constexpr QVRIIRCoefficients coefficients{b, a, 2};
  QVRIIRFilter<2> filter(coefficients);
  const float in[] = {4, 8, 16, 0},
              out[] = {4, 8, (0.25f * 16 + 0.5f * 8 + 0.25f * 4 + 8 - 0.5f * 4) / 2, 6.75f};
  for (u32 i = 0; i < 4; ++i) EXPECT_FLOAT_EQ(filter.filter(in[i]), out[i]) << i;
}
}  // namespace

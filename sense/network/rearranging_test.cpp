#include "sense/network/rearranging.h"

#include <gtest/gtest.h>

#include "sense/network/native/tensor.h"

TEST(Permute, ConvertsATimeSeriesToOneRowPerChannel) {
  nn_permute layer({kSequence, kHeight, kChannels, kBatch, kWidth});
  Tensor in({1, 1, 2, 1, 4}, {0, 10, 1, 11, 2, 12, 3, 13}), out({4, 1, 2, 1, 1});
  run(layer, {&out}, {&in});
  EXPECT_EQ(out.result(), (std::vector<float>{0, 1, 2, 3, 10, 11, 12, 13}));
}

TEST(Concatenation, JoinsAlongAnAxis) {
  const struct {
    nn_concatenation layer;
    nn_extents out;
    std::vector<float> expected;
    const char* complaint;
  } kCases[] = {
      {nn_concatenation(kWidth), {3, 1, 2, 1, 1}, {100, 0, 1, 101, 2, 3}, ""},
      {nn_concatenation(3, true), {3, 1, 2, 1, 1}, {100, 0, 1, 101, 2, 3}, ""},
      {nn_concatenation(7), {6, 1, 1, 1, 1}, {100, 101, 0, 1, 2, 3}, "Invalid axis"},
  };
  for (auto [layer, extents, expected, complaint] : kCases) {
    Tensor kept({1, 1, 2, 1, 1}, {100, 101}), added({2, 1, 2, 1, 1}, arithmetic_sequence(4)), out(extents);
    testing::internal::CaptureStdout();
    run(layer, {&out}, {&kept, &added});
    EXPECT_EQ(testing::internal::GetCapturedStdout(), complaint);
    EXPECT_EQ(out.result(), expected);
  }
}

TEST(Slice, CopiesPartsOfAnAxis) {
  const struct {
    nn_slice layer;
    nn_extents out;
    std::vector<float> expected;
  } kCases[] = {
      // The input has two channels with three rows of four values.
      {nn_slice(kWidth, -2), {2, 1, 1, 1, 1}, {2, 3}},
      {nn_slice(kWidth, 0, -1), {3, 1, 1, 1, 1}, {3, 2, 1}},
      {nn_slice(kWidth, 9), {1, 1, 1, 1, 1}, {-77}},
      {nn_slice(kWidth, 9, -2), {2, 1, 1, 1, 1}, {3, 1}},
      {nn_slice(kHeight, 1), {4, 2, 2, 1, 1}, {4, 5, 6, 7, 8, 9, 10, 11, 16, 17, 18, 19, 20, 21, 22, 23}},
      {nn_slice(kChannels, -1), {4, 3, 1, 1, 1}, arithmetic_sequence(12, 12)},
      {nn_slice(kWidth, 0, 1, true), {1, 1, 1, 1, 1}, {3}},
  };
  for (auto [layer, extents, expected] : kCases) {
    Tensor in({4, 3, 2, 1, 1}, arithmetic_sequence(24)), start({1, 1, 1, 1, 1}, {2.5f}), out(extents);
    run(layer, {&out}, {&in, &start});
    EXPECT_EQ(out.result(), expected);
  }
}

TEST(Crop, CopiesTheCentre) {
  nn_crop layer(2);
  Tensor in({12, 1, 2, 1, 1}, arithmetic_sequence(24)), out({8, 1, 2, 1, 1});
  run(layer, {&out}, {&in});
  std::vector<float> expected = arithmetic_sequence(8, 2), second = arithmetic_sequence(8, 14);
  expected.insert(expected.end(), second.begin(), second.end());
  EXPECT_EQ(out.result(), expected);
}

TEST(ChannelConcatenation, JoinsTheChannelsOfItsInputs) {
  Tensor a({1, 1, 2, 2, 1}, {1, 2, 3, 4}), b({1, 1, 1, 2, 1}, {5, 6});
  Tensor all({1, 1, 3, 2, 1}), some({1, 1, 2, 2, 1}), lines({2, 1, 2, 1, 1});
  nn_channel_concatenation joined, first_only(1), by_line(0, true);
  run(joined, {&all}, {&a, &b});
  EXPECT_EQ(all.result(), (std::vector<float>{1, 2, 5, 3, 4, 6}));
  run(first_only, {&some}, {&a, &b});
  EXPECT_EQ(some.result(), (std::vector<float>{1, 5, 3, 6}));
  Tensor left({1, 1, 2, 1, 1}, {1, 2}), right({1, 1, 2, 1, 1}, {3, 4});
  run(by_line, {&lines}, {&left, &right});
  EXPECT_EQ(lines.result(), (std::vector<float>{1, 3, 2, 4}));
}

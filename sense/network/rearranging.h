// Layers that copy values without calculating: they reorder axes, join blobs, and cut out parts.
#pragma once
#include "sense/network/layer.h"

// Axes of a blob, the innermost first.
enum nn_axis : s32 { kWidth, kHeight, kChannels, kBatch, kSequence };

// Axis i of the output is axis `axes[i]` of the input.
class nn_permute : public nn_layer {
 public:
  explicit nn_permute(const std::array<s32, 5>& axes) : axes_(axes) {}
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  const std::array<s32, 5> axes_;
};

class nn_concatenation : public nn_layer {
 public:
  explicit nn_concatenation(s32 axis, bool from_outer = false) : axis_(axis), from_outer_(from_outer) {}
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  const s32 axis_;  // negative values count from the end
  const bool from_outer_;
};

// Copies as many values of an axis as the output has, at intervals of `step`.
class nn_slice : public nn_layer {
 public:
  explicit nn_slice(s32 axis, s32 start, s32 step = 1, bool start_from_input = false)
      : axis_(axis), start_(start), step_(step), start_from_input_(start_from_input) {}
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  const s32 axis_, start_, step_;  // a negative start counts from the end
  const bool start_from_input_;    // the second input blob contains the start
};

class nn_crop : public nn_layer {
 public:
  explicit nn_crop(s32 offset_w, s32 offset_h = 0) : offset_w_(offset_w), offset_h_(offset_h) {}
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  const s32 offset_w_, offset_h_;
};

class nn_channel_concatenation : public nn_layer {
 public:
  explicit nn_channel_concatenation(u16 first_channels = 0, bool by_last_axis = false)
      : first_channels_(first_channels), by_last_axis_(by_last_axis) {}
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

 private:
  const u16 first_channels_;  // number of channels from the first input blob; 0: all
  const bool by_last_axis_;
};

#include "sense/touch/raw/glass/model.h"

#include <algorithm>
#include <cmath>

#include "sense/touch/raw/glass/matrix.h"

namespace {
constexpr float kGainUnit = 1.0f / 4096;

// Limits that depend on the size of the sensor and on its cover.
struct GlassLimits {
  float high_gain, max_gain;
  float bound_slope, bound_base;  // the largest change without touches, as a linear function of the gain
};
constexpr GlassLimits kGlassLimits[2][2] = {
    {{0.8f, 1.92f, 314.58f, 43.69f}, {0.77f, 1.85f, 371.45f, 36.09f}},
    {{0.58f, 1.49f, 429.28f, 42.11f}, {0.53f, 1.44f, 490.32f, 30.81f}}};

const GlassLimits& glass_limits(const TouchParameters& parameters, s32 rows) {
  return kGlassLimits[parameters.cover == TouchParameters::glass][rows < 8];
}

template <typename Value, std::size_t kCount>
void push(Value (&last)[kCount], Value value) {
  std::copy(last + 1, last + kCount, last);
  last[kCount - 1] = value;
}

float median(std::span<const float, 5> values) {
  std::array<float, 5> sorted;
  std::ranges::copy(values, sorted.begin());
  std::ranges::nth_element(sorted, sorted.begin() + 2);
  return sorted[2];
}

float mean(const float* values, u32 count) {
  float sum = 0;
  for (u32 i = 0; i < count; ++i) sum += values[i];
  return sum / static_cast<float>(count);
}

void count_in_histogram(float value, SaturatingCounter* histogram) {
  if (value < -8)
    ++histogram[0];
  else if (value < -5)
    ++histogram[1];
  else if (value <= -2)
    ++histogram[2];
  else if (value < 2)
    ++histogram[3];
  else if (value <= 5)
    ++histogram[4];
  else if (value <= 8)
    ++histogram[5];
  else
    ++histogram[6];
}

// Returns the part of a node's change that a touch has caused. This is a root of a quadratic equation: the one closer
// to the expected value.
float touch_signal_component(float linear, float square, float drift, float reference, float signal,
                             float expected) {
  const float slope = linear - drift, rest = signal - drift * reference;
  if (square == 0) return slope == 0 ? reference - expected : rest / slope;
  const float discriminant = slope * slope + 4 * square * rest;
  if (discriminant < 0) return reference - expected;
  const double root = std::sqrt(static_cast<double>(discriminant)), middle = slope + 2.0 * square * reference;
  const double high = (middle + root) / (2.0 * square), low = (middle - root) / (2.0 * square);
  return static_cast<float>(reference - (std::abs(low - expected) < std::abs(high - expected) ? low : high));
}
}  // namespace

u8 RecentActivityMaximum::update(u32 now, u8 activity, bool is_quiet) {
  constexpr u32 kWindow = 820, kQuietFor = 501;
  while (!entries_.is_empty() && entries_.newest().activity <= activity)
    entries_.keep_oldest(entries_.count() - 1);
  while (!entries_.is_empty() && now - entries_[0].time > kWindow) entries_.drop_oldest();
  entries_.push({activity, now});
  if (!is_quiet)
    quiet_since_ = 0;
  else if (!quiet_since_)
    quiet_since_ = now;
  return quiet_since_ && now - quiet_since_ >= kQuietFor ? u8{0} : entries_[0].activity;
}

struct TouchModel::Images {
  u32 count;
  u8 nodes[kMaxNodes];                    // the sensor's node at each position of the model
  NodeImage signal, reference;            // measurements of this frame
  NodeImage last_signal, last_reference;  // residuals of the last frame
  // The values that the model expects without touches, in the reference and in the signal image.
  NodeImage expected{}, expected_signal;
  NodeImage drift_in_reference{}, drift_in_signal;
};

void TouchModel::tulvo_model_reset(s32 rows, s32 columns) {
  rows_ = rows;
  columns_ = columns;
  std::ranges::fill(state, 0.0f);
  press = {};
  residuals = {};
  output = {};
  activity_.reset();
}

// Returns whether the node is at least `margin` nodes away from every edge.
bool TouchModel::is_inside(u32 node, s32 margin) const {
  const s32 column = static_cast<s32>(node) / rows_, row = static_cast<s32>(node) % rows_;
  return row >= margin && row < rows_ - margin && column >= margin && column < columns_ - margin;
}

// Pressure on the glass also affects nodes that no finger touches: their signal is then higher than the reference image
// suggests. Removes this effect, and returns the number of nodes where it is strong.
s32 TouchModel::subtract_force_effect(const Frame& frame, Images& images) const {
  constexpr float kMin = 10, kFarBelow = -150, kStrong = 160, kStrongOutside = 200;
  s32 strong = 0;
  for (u32 i = 0; i < images.count; ++i) {
    if (!frame.has_all_nodes && !is_inside(i, 1)) continue;
    const float signal = images.signal[i] - images.drift_in_signal[i] - images.expected_signal[i];
    const float reference = images.reference[i] - images.drift_in_reference[i] - images.expected[i];
    if (signal < kMin || reference < kFarBelow) continue;
    const float drift = parameters_.drift[i];
    if (std::abs(signal) / std::max(std::abs(reference), 1.0f) <= drift) continue;
    const float pressed = signal - reference * drift;
    const float least = frame.has_all_nodes || is_inside(i, 2) ? kStrong : kStrongOutside;
    strong += parameters_.position_gains[images.nodes[i]] * kGainUnit * pressed > least;
    images.signal[i] -= pressed;
  }
  return strong;
}

// Estimates how strongly a press affects the signal, from the changes since the last frame.
float TouchModel::estimate_gain(const Images& images, float& largest_change) const {
  constexpr float kMinChange = 50;
  const auto& [linear, square] = parameters_.response;
  const auto& [more_linear, more_square] = parameters_.extended_response;
  float products = 0, squares = 0;
  u32 changed = 0;
  for (u32 i = 0; i < images.count; ++i) {
    const float change = images.reference[i] - images.last_reference[i];
    const float amplified = parameters_.reference_gains[images.nodes[i]] * kGainUnit * change;
    largest_change = std::max(largest_change, amplified);
    if (amplified < kMinChange) continue;
    ++changed;
    const float expected = linear[i] * change + change * (change * square[i]);
    const float for_gain = change * more_linear[i] + change * (change * more_square[i]);
    products += (images.signal[i] - images.last_signal[i] - expected) * for_gain;
    squares += for_gain * for_gain;
  }
  return changed < 2 || squares == 0 || products <= 0 ? 0 : products / squares;
}

void TouchModel::update_gain(const Frame& frame, float estimate, float largest_change,
                             SaturatingCounter* statistics) {
  constexpr float kStill = 50, kPressed = 300;
  const GlassLimits& limits = glass_limits(parameters_, rows_);
  push(press.changes, largest_change);
  if (press.is_pressed) {
    u32 range = 3;
    if (press.gain <= 0.2f)
      range = 0;
    else if (press.gain <= 0.5f)
      range = 1;
    else if (press.gain <= 0.8f)
      range = 2;
    ++statistics[range];
    press.is_pressed = *std::ranges::max_element(press.changes) >= kStill;
  } else {
    press.is_pressed = *std::ranges::min_element(press.changes) > kPressed;
  }
  if (!press.is_pressed) push(press.estimates, estimate);
  press.gain = std::clamp(median(press.estimates), 0.0f, limits.max_gain);
  press.time_above = press.gain > limits.high_gain ? press.time_above + frame.interval : 0;
}

void TouchModel::estimate_touches(const Frame& frame, const Images& images, NodeImage& untouched_reference) {
  constexpr float kFarBelow = -80, kBoundForTime = 0.382f, kTouched = 120;
  constexpr s32 kTooMany = 13;
  const GlassLimits& limits = glass_limits(parameters_, rows_);
  const float bound = (limits.bound_base + limits.bound_slope * press.gain) * 3 +
                      kBoundForTime * static_cast<float>(frame.interval);
  const auto& [linear, square] = parameters_.response;
  const auto& [more_linear, more_square] = parameters_.extended_response;
  s32 touched = 0;
  for (u32 i = 0; i < images.count; ++i) {
    const float reference = images.reference[i] - images.drift_in_reference[i], expected = images.expected[i];
    float touch = touch_signal_component(linear[i] + more_linear[i] * press.gain,
                                         square[i] + more_square[i] * press.gain, parameters_.drift[i],
                                         reference, images.signal[i] - images.drift_in_signal[i], expected);
    const bool is_interior = is_inside(i, 1);
    if (!is_interior && !frame.has_all_nodes && touch < kFarBelow) touch = reference - expected;
    untouched_reference[i] = std::clamp(reference - touch, expected - bound, expected + bound);
    output[i] = reference - untouched_reference[i];
    touched += is_interior && reference > kTouched;
  }
  if (touched < kTooMany || frame.has_all_nodes) return;
  for (u32 i = 0; i < images.count; ++i) {
    untouched_reference[i] = 0;
    output[i] = images.reference[i] - images.drift_in_reference[i];
  }
}

TouchModel::Activity TouchModel::separate_touches(const Frame& frame, NodeImage& signal, NodeImage& reference,
                                                  std::span<s16> position, std::span<s16> force,
                                                  SaturatingCounter* statistics) {
  constexpr s32 kScale = 256, kNodes = 42;
  const u32 count = node_count(), length = 2 * count + 1;
  static Images images;  // too large for the stack
  images = {.count = count};
  for (u32 i = 0; i < count; ++i) {
    const u32 rows = static_cast<u32>(rows_), columns = static_cast<u32>(columns_);
    const u8 node = static_cast<u8>((rows - 1 - i % rows) * columns + i / rows);
    images.nodes[i] = node;
    images.signal[i] = signal[node];
    images.reference[i] = reference[node];
    images.last_signal[i] = residuals.signal[node];
    images.last_reference[i] = residuals.reference[node];
  }
  add_product(matrices_.h, count, count, state, images.expected.data());
  add_product(matrices_.m, count, length, state, images.drift_in_reference.data());
  for (u32 i = 0; i < count; ++i) {
    images.expected_signal[i] = images.expected[i] * parameters_.drift[i];
    images.drift_in_signal[i] = -images.drift_in_reference[i] / parameters_.drift[i];
  }

  const s32 strong = subtract_force_effect(frame, images);
  const u8 activity = static_cast<u8>(std::min(strong * kScale / kNodes, 255));
  const u8 level = activity_.update(frame.time, activity, !strong);
  float largest_change = 0;
  const float estimate = estimate_gain(images, largest_change);
  update_gain(frame, estimate, largest_change, statistics);

  NodeImage untouched_reference{};
  estimate_touches(frame, images, untouched_reference);
  float next[TouchModelMatrices::kStateSize] = {};
  add_product(matrices_.k, length, count, untouched_reference.data(), next);
  add_product(matrices_.b, length, length, state, next);
  std::copy_n(next, length, state);
  count_in_histogram(mean(state, count), statistics + 4);
  count_in_histogram(mean(state + count, count), statistics + 11);
  count_in_histogram(state[2 * count], statistics + 18);

  for (u32 i = 0; i < count; ++i) {
    const u8 node = images.nodes[i];
    force[node] = round_to_s16(images.signal[i] - images.drift_in_signal[i] - images.expected_signal[i]);
    position[node] = round_to_s16(images.reference[i] - images.drift_in_reference[i] - images.expected[i]);
    signal[node] = images.signal[i];
    reference[node] = images.reference[i];
  }
  return {activity, level};
}

void TouchModel::store_residuals(const NodeImage& signal, const NodeImage& reference,
                                 std::span<const s16> position, std::span<const s16> force) {
  const u32 count = node_count();
  for (u32 i = 0; i < count; ++i) {
    residuals.reference[i] = reference[i] - position[i];
    residuals.signal[i] = signal[i] - force[i];
  }
}

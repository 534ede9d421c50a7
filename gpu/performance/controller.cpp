#include "gpu/performance/controller.h"

#include <algorithm>
#include <bit>

u32 truncate_to_u32(float value) {
  constexpr float kEnd = 4294967296;
  if (!(value > 0)) return 0;
  return value < kEnd ? static_cast<u32>(value) : ~u32{0};
}

u32 float_bits(float value) { return std::bit_cast<u32>(value); }

float power(float base, u32 exponent) {
  float result = 1;
  // Ends early for large exponents: a base below 1 soon leads to a result near 0 that stays the same.
  for (float last = 0; exponent && result != last; --exponent) {
    last = result;
    result *= base;
  }
  return result;
}

float filtered(float value, float old_weight, float input_weight, float input, u32 steps) {
  if (steps == 1) return old_weight * value + input_weight * input;
  const float kept = power(old_weight, steps);
  return value * kept + (input != 0 ? input_weight * input * (1 - kept) / (1 - old_weight) : 0);
}

FilterWeights filter_weights(s32 periods) {
  const float count = static_cast<float>(std::max(periods, 1));
  return {(count - 1) / count, 1 / count};
}

void select_gains(GpuControlLoop& controller, GainSet gains) {
  const u32 i = gains == GainSet::kForFallingInput;
  const float chosen[] = {controller.old_weight[i], controller.input_weight[i], controller.integral_gain[i],
                          controller.proportional_gain[i]};
  for (u32 n = 0; n < 4; ++n) controller.in_use[n] = chosen[n];
}

ControlLoopOutput compute_loop_output(const GpuControlLoop& controller, float filtered, u32 target) {
  const auto clamp = [&](float value) {
    return std::min(std::max(value, +controller.lower_bound), +controller.upper_bound);
  };
  const float integral_gain = controller.in_use[2], proportional_gain = controller.in_use[3];
  const float error = filtered - static_cast<float>(target);
  const float integral = clamp(controller.integral + integral_gain * error);
  const float distance = filtered - static_cast<float>(static_cast<s32>(target - controller.target_offset));
  const float output = clamp(proportional_gain * distance + integral);
  return {filtered, error, integral, controller.fixed_output != 0 ? controller.fixed_output : output};
}

void store_loop_output(GpuControlLoop& controller, const ControlLoopOutput& response) {
  controller.filtered = response.filtered;
  controller.error = response.error;
  controller.integral = response.integral;
  controller.output = response.output;
}

u32 output_level(const GpuControlLoop& controller) {
  return controller.fixed_level
             ? controller.fixed_level
             : controller.base_level +
                   static_cast<u32>(static_cast<s32>(controller.output * controller.scale));
}

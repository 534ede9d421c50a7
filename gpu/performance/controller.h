// Functions that all control loops for the GPU's performance share: low-pass filters, and a proportional-integral
// controller for their output. The complete state of a loop is in its record, where the host can read it.
#pragma once
#include "gpu/protocol/power_record.h"

// Returns the filter's value after `steps` equal inputs. `old_weight` is the weight of the old value, `input_weight`
// that of an input.
float filtered(float value, float old_weight, float input_weight, float input, u32 steps = 1);
float power(float base, u32 exponent);

struct FilterWeights {
  float old_weight, input_weight;
};
FilterWeights filter_weights(s32 periods);  // for a filter that averages over this number of periods

enum class GainSet { kNormal, kForFallingInput };  // the two sets of gains in a GpuControlLoop
void select_gains(GpuControlLoop& controller, GainSet gains);

// The controller's output for a filtered value, calculated with the gains in use, and its intermediate results.
struct ControlLoopOutput {
  float filtered, error, integral, output;
};
ControlLoopOutput compute_loop_output(const GpuControlLoop& controller, float filtered, u32 target);
void store_loop_output(GpuControlLoop& controller, const ControlLoopOutput& response);

// Converts the controller's output to hundredths of a performance state.
u32 output_level(const GpuControlLoop& controller);

// Rounds towards 0. Limits the result to the range of a u32.
u32 truncate_to_u32(float value);
// Returns the bits of the floating-point format, for registers and shared memory.
u32 float_bits(float value);

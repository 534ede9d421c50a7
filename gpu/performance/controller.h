// What the control loops for the GPU's performance have in common: filters that remember, and a proportional-integral
// controller behind them. All that a loop knows stands in its record, where the host can follow it.
#pragma once
#include "gpu/protocol/power_record.h"

// A value after `steps` equal inputs. `keep` is the weight of the past, `take` that of an input.
float filtered(float value, float keep, float take, float input, u32 steps = 1);
float power(float base, u32 exponent);

struct Weights {
  float keep, take;
};
Weights weights_of(s32 periods);  // of a filter that forgets in so many periods

enum class Gains { kNormal, kSecond };  // the pairs in a GpuController
void choose_gains(GpuController& controller, Gains gains);

// The output for a filtered value, with the gains in use, and where it came from.
struct Response {
  float filtered, error, integral, output;
};
Response respond(const GpuController& controller, float filtered, u32 target);
void store(GpuController& controller, const Response& response);

// What the controller's output means in hundredths of a performance state.
u32 level_of(const GpuController& controller);

// As a register or an integer in shared memory can have it.
u32 whole(float value);
u32 bits_of(float value);

#include "sense/merva/turning/dead_band.h"

#include <algorithm>
#include <cstdlib>

s16 MervaDeadBand::filter_step(s16 step, bool is_turning, u64 now, const Limits& limits) {
  if (step) {
    residual_ += step;
    idle_ = 0;
    if (std::abs(residual_) < limits.steps) return 0;
    residual_ = std::clamp<s64>(residual_, -limits.steps, limits.steps);
    return step;
  }
  idle_ = is_turning ? 0 : idle_ + static_cast<u32>(now - last_check_);
  last_check_ = now;
  if (idle_ > limits.decay && residual_) {
    residual_ += residual_ > 0 ? -1 : 1;
    idle_ = 0;
  }
  return 0;
}

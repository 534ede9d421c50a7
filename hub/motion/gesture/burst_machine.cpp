#include "hub/motion/gesture/burst_machine.h"

#include "common/durations.h"

void MotionBurstStateMachine::run(const GestureSignals& signals, GestureDetectorState& memory, bool is_known,
                                  bool is_still) {
  constexpr u64 kBurst = 2 * kSecond;
  constexpr u32 kRested = 2, kMax = 5;
  const u64 now = signals.time;
  if (memory.state == GestureState::held) {
    if (now - memory.saved.raise_confirmed > kBurst) memory.state = GestureState::none;
    return;
  }
  if (is_known && now - evaluated_ >= kSecond) {
    evaluated_ = now;
    seconds_ = is_still ? seconds_ + 1 : seconds_ - (seconds_ > 0);
    if (has_rested_ ? seconds_ > kMax : seconds_ > kRested) seconds_ = kMax;
    has_rested_ = has_rested_ ? seconds_ > 0 : seconds_ > kRested;
  }
  const Vector3 variance = signals.long_variance;
  if (!has_rested_ || std::max({variance.x, variance.y, variance.z}) < threshold) return;
  memory.saved.raise_confirmed = now;
  memory.state = GestureState::held;
}

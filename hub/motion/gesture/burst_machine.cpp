#include "hub/motion/gesture/burst_machine.h"

void BurstMachine::run(const GestureSignals& signals, GestureMemory& memory, bool is_known, bool moves) {
  constexpr u64 kSecond = 1'000'000, kBurst = 2'000'000;
  constexpr u32 kMoving = 2, kMost = 5;
  const u64 now = signals.time;
  if (memory.state == GestureState::held) {
    if (now - memory.saved.raise_confirmed > kBurst) memory.state = GestureState::none;
    return;
  }
  if (is_known && now - evaluated_ >= kSecond) {
    evaluated_ = now;
    seconds_ = moves ? seconds_ + 1 : seconds_ - (seconds_ > 0);
    if (is_moving_ ? seconds_ > kMost : seconds_ > kMoving) seconds_ = kMost;
    is_moving_ = is_moving_ ? seconds_ > 0 : seconds_ > kMoving;
  }
  const Vector3 variance = signals.long_variance;
  if (!is_moving_ || std::max({variance.x, variance.y, variance.z}) < threshold) return;
  memory.saved.raise_confirmed = now;
  memory.state = GestureState::held;
}

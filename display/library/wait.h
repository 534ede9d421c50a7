// Waits for hardware that responds quickly.
#pragma once
#include "kernel/threads/wait.h"

namespace GXV {

// Checks the condition up to `times` times, with a pause in microseconds in between. Returns whether it became true.
template <typename Condition>
bool wait_for(u32 times, u32 pause, const Condition& condition) {
  while (!condition()) {
    if (--times == 0) return false;
    sleep_for(pause);
  }
  return true;
}

}  // namespace GXV

// Waiting for hardware that answers soon, or not at all.
#pragma once
#include "kernel/threads/wait.h"

namespace GXV {

// Whether it gets there. It is asked so many times, with a pause of some microseconds in between.
template <typename Condition>
bool wait_for(u32 times, u32 pause, const Condition& condition) {
  while (!condition()) {
    if (--times == 0) return false;
    sleep_for(pause);
  }
  return true;
}

}  // namespace GXV

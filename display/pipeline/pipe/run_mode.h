// Who makes the frames, and who writes their registers.
#pragma once
#include "common/types.h"

namespace GXV {

enum class RunMode : u32 {
  off,        // nobody; the pipe has no power
  direct,     // nobody, and registers count at once
  automatic,  // this core does both
  streamed,   // this core makes them, and the engine writes their registers out of commands
  normal,     // the display's own controller, with the engine
};

// The pipe gets from each mode to the next one only.
constexpr RunMode next_state(RunMode current, RunMode target) {
  using enum RunMode;
  if (current == target) return current;
  switch (current) {
    case direct: return target == streamed ? automatic : target;
    case automatic: return target == streamed ? streamed : direct;
    case streamed: return automatic;
    default: return direct;
  }
}

constexpr bool makes_frames(RunMode mode) { return mode > RunMode::direct; }
constexpr bool uses_engine(RunMode mode) { return mode > RunMode::automatic; }

}  // namespace GXV

// The modes in which the pipe shows frames. They differ in which processor creates the frames and in whether this core
// or an engine writes the registers.
#pragma once
#include "common/types.h"

namespace GXV {

enum class RunMode : u32 {
  off,        // no frames; the pipe has no power
  immediate,  // no frames; registers take effect immediately
  automatic,  // this core creates the frames and writes their registers
  streamed,   // this core creates the frames, and the engine writes their registers from commands
  normal,     // the display's own controller shows the frames, and the engine writes their registers
};

// Returns the next mode on the way from `current` to `target`, because only some changes are possible directly.
constexpr RunMode next_state(RunMode current, RunMode target) {
  using enum RunMode;
  if (current == target) return current;
  switch (current) {
    case immediate: return target == streamed ? automatic : target;
    case automatic: return target == streamed ? streamed : immediate;
    case streamed: return automatic;
    default: return immediate;
  }
}

constexpr bool creates_frames(RunMode mode) { return mode > RunMode::immediate; }
constexpr bool engine_writes_registers(RunMode mode) { return mode > RunMode::automatic; }

}  // namespace GXV

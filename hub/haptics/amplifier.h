// One of the amplifiers that drive the haptic motor. It is powered through the audio service, a little longer than it is
// needed.
#pragma once
#include "hub/framework/run_loops/run_loop.h"
#include "hub/haptics/protocol.h"

class HapticsManager;

enum AmplifierEvent : u32 { kPowerUp = 'pwrd', kGoIdle = 'idle' };  // as states of the audio service

struct HapticsAmp {
  enum class State : u32 { off, going_idle, holding, powering, powered };

  bool is_coming() const { return state == State::powering || state == State::powered; }

  const u32 channel;
  const u32 selector;  // as the audio service knows it
  HapticsManager& manager;

  State state = State::off;
  u32 pending = 0;  // requests that want it
  u32 delay;        // milliseconds until it is powered down
  u32 sequence =
      0;  // of the last event that the audio service was sent; what it says of older ones is out of date
  bool is_asked = false;  // and has not yet answered that one
  TimerRunLoopEventSource power_down{};
};

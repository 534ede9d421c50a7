// One channel of the amplifier that drives the haptic motor. It is powered through the audio service, and stays on a
// little longer than necessary.
#pragma once
#include "hub/framework/run_loops/run_loop.h"
#include "hub/haptics/protocol.h"

class HapticsManager;

enum AmplifierEvent : u32 { kPowerUp = 'pwrd', kGoIdle = 'idle' };  // the audio service's state codes

struct HapticsAmp {
  enum class State : u32 { off, going_idle, held_on, powering_up, powered };

  bool is_on_or_powering_up() const { return state == State::powering_up || state == State::powered; }

  const u32 channel;
  const u32 selector;  // number that identifies the channel in the audio service
  HapticsManager& manager;

  State state = State::off;
  u32 pending = 0;  // number of requests that need this channel
  u32 delay;        // milliseconds that the channel stays on after its last request
  u32 sequence =
      0;  // number of the last event that was sent to the audio service; answers to older events are ignored
  bool has_pending_request = false;  // the audio service has not answered the last event yet
  TimerRunLoopEventSource power_down{};
};

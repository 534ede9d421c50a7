// Measures the hub's clock and the radio's clock at the same moment: the hub ends a pulse on a line to the radio, and
// the radio reports the time of its own clock at which it has detected the end.
#pragma once
#include "hub/framework/services/service.h"
#include "hub/ranging/link/transport.h"
#include "kernel/time/timer.h"

class RhuneTimesync {
 public:
  void start();
  IoStatus startPulse();  // returns busy if a pulse is already active
  // Takes the radio's answer. Returns whether it belongs to the last pulse.
  bool handleTimesyncPacket(Bytes message);
  const RadioTimeSync& last_sync() const { return last_; }

 private:
  void end_sync_pulse();

  volatile bool is_pulsing_ = false;
  u64 end_ = 0;
  RadioTimeSync last_{};
  _ksq_timer_call over_{};
};

// Reads the hub's clock and the radio's at the same moment: a pulse on a line that both share ends, and the radio says when
// it saw that.
#pragma once
#include "hub/framework/services/service.h"
#include "hub/ranging/link/transport.h"
#include "kernel/time/timer.h"

class RhuneTimesync {
 public:
  void start();
  IoStatus startPulse();  // busy: there is one already
  // The radio's answer. Whether it belongs to the last pulse.
  bool handleTimesyncPacket(Bytes message);
  const RadioTimeSync& last() const { return last_; }

 private:
  void end_pulse();

  volatile bool is_pulsing_ = false;
  u64 end_ = 0;
  RadioTimeSync last_{};
  _ksq_timer_call over_{};
};

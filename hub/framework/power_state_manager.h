// Counts who needs something powered: it is switched on for the first one, and off after the last.
#pragma once
#include <array>

#include "common/io_status.h"
#include "hub/framework/time.h"
#include "kernel/threads/lock.h"

class PowerStateManager {
 public:
  enum Client : u8 { audio, uart, sensing, kClients };
  struct Durations {  // of the last times, in microseconds
    u64 on, off;
  };

  constexpr explicit PowerStateManager(IoStatus (*switch_power)(bool on)) : switch_power_(switch_power) {}

  // Who takes back more than he has asked for stops the image.
  IoStatus setClientActive(Client client, bool on);
  u8 clientCount(Client client);
  u8 count();
  Durations durations();

 private:
  IoStatus (*const switch_power_)(bool on);
  _ksq_lock lock_;  // guards the rest
  std::array<u8, kClients> counts_{};
  u8 count_ = 0;
  u64 on_since_ = 0, off_since_ = 0;
  Durations durations_{};
};

extern PowerStateManager dma_power;  // of the DMA shim and of what it moves data for

// Controls a power supply that several links of this image share.
#pragma once
#include "hub/framework/power/power_votes.h"

class PowerStateManager : public PowerVotes {
 public:
  enum Client : u8 { audio, uart, sensing };

  constexpr explicit PowerStateManager(IoStatus (*switch_power)(bool on))
      : PowerVotes("PSM"), switch_power_(switch_power) {}

  IoStatus setClientActive(Client client, bool on) {
    return vote(client, on, [&] { return switch_power_(on); });
  }

 private:
  IoStatus (*const switch_power_)(bool on);
};

extern PowerStateManager dma_power;  // powers the DMA shim and the devices that it serves

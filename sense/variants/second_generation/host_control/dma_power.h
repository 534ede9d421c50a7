// The DMA controller that accesses the host's memory is powered by the always-on processor. The first vote requests the
// power, and the withdrawal of the last vote releases it.
#pragma once
#include "common/types.h"

bool gp_dma_power_ready();

// `mode`: the host's new WakeMode. With kWakeByNotification, the controller stays powered.
void gp_dma_power_mode_changed(u32 mode);

enum DmaPowerClient : u32 { kWakeModeClient = 0, kDockClient = 2 };
void gp_dma_power_request(u32 client, u32 on);  // waits until the power has changed

// The statistics in the host's format.
struct [[gnu::packed]] DmaPowerStatistics {
  // Begin, end and duration of the slowest request, in microseconds.
  u64 slowest_began, slowest_ended, slowest;
  u32 foreign_answers, wrong_answers, failed_requests;
};
static_assert(sizeof(DmaPowerStatistics) == 36);
extern DmaPowerStatistics dma_power_statistics;

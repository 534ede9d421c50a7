// The DMA controller that reaches the host's memory has its power from the always-on processor, which is asked for it with
// the first vote and told with the last one that is taken back.
#pragma once
#include "common/types.h"

bool gp_dma_power_ready();

void gp_dma_power_mode_changed(u32 mode);  // WakeMode; a host that wants notices has it powered for good

enum DmaPowerClient : u32 { kWakeModeVote = 0, kDockVote = 2, kDmaPowerClients };
void gp_dma_power_request(u32 client, u32 on);  // waits until it is so

// As the host reads it.
struct [[gnu::packed]] DmaPowerStatistics {
  u64 slowest_began, slowest_ended, slowest;  // microseconds
  u32 foreign_answers, wrong_answers, failed_requests;
};
static_assert(sizeof(DmaPowerStatistics) == 36);
extern DmaPowerStatistics dma_power_statistics;

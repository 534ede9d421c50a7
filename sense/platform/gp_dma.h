// Channels of the general-purpose DMA controller. Each has one owner, which queues copies and starts them together.
//
//   gp_dma_chan* const copies = gp_dma_channel_init(0, [] { KSQ_semaphore_signal(&copied); });
//   gp_dma_add_desc(copies, from, to, size);
//   if (gp_dma_program(copies) == 0) KSQ_semaphore_wait(&copied);
#pragma once
#include "kernel/drivers/peripherals/dev_dma.h"

constexpr u32 kDmaQueueSize = 10;

struct gp_dma_chan {
  DmaController* controller = nullptr;
  u32 channel = 0;
  void (*completion)() = nullptr;  // called in interrupt context
  u8 queued = 0;
  DmaSegment queue[kDmaQueueSize]{};
};

// `agent` is 0 for the channel that copies packets into the host's ring, and 1 for the channel that copies data from
// the host's memory.
gp_dma_chan* gp_dma_channel_init(u32 agent, void (*completion)());
void gp_dma_open(gp_dma_chan* channel, u32 number, void (*completion)());
void gp_dma_add_desc(gp_dma_chan* channel, u64 source, u64 destination, u32 length);
u32 gp_dma_program(gp_dma_chan* channel);  // starts the copies; returns 0, or 4 if none are queued
void gp_dma_complete(void* channel);       // called by the controller's interrupt handler after the copies

extern u32 gp_dma_completions;  // number of completed transfers on all channels

#include "sense/platform/gp_dma.h"

#include <iterator>
#include <utility>

#include "kernel/crash.h"
#include "sense/platform/devices.h"
#include "sense/platform/host_control.h"

u32 gp_dma_completions;

namespace {
gp_dma_chan agents[2];
}  // namespace

void gp_dma_complete(void* argument) {
  gp_dma_chan* const channel = static_cast<gp_dma_chan*>(argument);
  ++gp_dma_completions;
  if (channel->completion) channel->completion();
  ignore(channel->controller->finish(channel->channel, false));
}

gp_dma_chan* gp_dma_channel_init(u32 agent, void (*completion)()) {
  if (agent >= std::size(agents)) KSQ_abort("gp_dma: unknown agent");
  gp_dma_open(&agents[agent], kFirstDmaChannel + agent, completion);
  return &agents[agent];
}

void gp_dma_open(gp_dma_chan* channel, u32 number, void (*completion)()) {
  *channel = {.controller = &general_purpose_dma, .completion = completion};
  if (general_purpose_dma.allocate(&number) != KSQ_ST_OK)
    KSQ_abort("Failed to allocation DMA channel[%u]", number);
  channel->channel = number;
  ignore(general_purpose_dma.set_completion(number, gp_dma_complete, channel));
}

void gp_dma_add_desc(gp_dma_chan* channel, u64 source, u64 destination, u32 length) {
  if (channel->queued == kDmaQueueSize) KSQ_abort("Desc run out of memory, index[%d]", channel->queued);
  channel->queue[channel->queued++] = {source, destination, length};
}

u32 gp_dma_program(gp_dma_chan* channel) {
  constexpr u32 kNothingQueued = 4;
  if (!channel->queued) return kNothingQueued;
  DmaController& dma = *channel->controller;
  if (dma.load(channel->channel, channel->queue, std::exchange(channel->queued, 0)) != KSQ_ST_OK ||
      dma.start_channel(channel->channel) != KSQ_ST_OK)
    KSQ_abort("DMA program failed, channel[%d]", channel->channel);
  return 0;
}

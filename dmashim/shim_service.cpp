// Transfers data between host memory and a FIFO, as much as the FIFO currently allows.
#include <algorithm>

#include "dmashim/dma_endpoint.h"
#include "dmashim/perf.h"
#include "dmashim/shim_channel.h"
#include "dmashim/shim_registers.h"
#include "kernel/drivers/peripherals/fifo_copy.h"
#include "kernel/memory/cache.h"
#include "kernel/time/timer.h"

namespace {
// Other devices may access an audio stream's buffer during the transfer, so each step of the transfer needs cache
// maintenance. Parts of the buffer with incomplete cache lines are mapped uncached and need none.
bool is_audio(const ShimChannel& channel) { return channel.type >= kMca; }
bool needs_cache_maintenance(const ShimChannel& channel) {
  return is_audio(channel) && channel.current->attribute != kPartialCacheLineMapping;
}
}  // namespace

void ShimChannel::service() {
  const u64 start = perf_channel_begin(number, direction);
  const u32 bytes = direction == kMemoryToDevice ? service_m2d() : service_d2m();
  services.add() = {start, perf_channel_end(number, direction) - start, bytes};
}

u32 ShimChannel::level() const { return read<FifoLevel>(shim.window, registers).bytes; }

void ShimChannel::record_fifo_level(u32 level) {
  max_level = std::max(max_level, level);
  xrun_count += level == fifo_size;
}

void ShimChannel::return_finished_page() {
  if (finished) ep_dma_page_done(endpoint, finished);
  finished = nullptr;
}

bool ShimChannel::start_next_page() {
  current = endpoint->pop_page();
  if (!current) shim_channel_disable(this);
  return current;
}

void ShimChannel::finish_page() {
  current->completed_at = _ksq_timebase_now();
  finished = current;
  current = nullptr;
}

// Arms the interrupt for the moment when the FIFO has room for `wanted` bytes. If the FIFO's configured threshold is
// lower, the interrupt comes at this threshold.
void ShimChannel::wait_for_space(u32 wanted) {
  shim_channel_irq_off(this);
  arm(std::min(threshold, reserve + wanted));
  shim_channel_irq_on(this);
}

u32 ShimChannel::service_m2d() {
  const u32 free = level();
  record_fifo_level(free);
  u32 usable = free - std::min(free, reserve);
  for (u32 moved = 0;;) {
    if (!current) {
      if (moved && !endpoint->has_current_page()) {
        // Interrupt when the peripheral has taken everything; only then the last page is complete.
        arm(fifo_size);
        return moved;
      }
      return_finished_page();
      if (!start_next_page()) return moved;
    }
    if (usable == 0) {
      if (is_audio(*this)) wait_for_space(current->remaining());
      return moved;
    }
    const u32 size = std::min(current->remaining(), usable);
    const u8* const from = current->bytes() + current->moved;
    if (needs_cache_maintenance(*this)) KSQ_cache_clean_invalidate(from, size);
    fifo::write(shim.window.base + data, from, size);
    usable -= size;
    moved += size;
    current->moved += size;
    if (!current->remaining()) finish_page();
  }
}

u32 ShimChannel::service_d2m() {
  u32 waiting = level(), moved = 0;
  record_fifo_level(waiting);
  while (current || start_next_page()) {
    if (waiting == 0) {
      arm_for_current_page();
      break;
    }
    const u32 size = std::min(current->remaining(), waiting);
    u8* const to = current->bytes() + current->moved;
    fifo::read(shim.window.base + data, to, size);
    if (needs_cache_maintenance(*this)) KSQ_cache_clean(to, size);
    waiting -= size;
    moved += size;
    current->moved += size;
    if (current->remaining()) continue;
    finish_page();
    return_finished_page();
  }
  return moved;
}

#include "sense/platform/dock/host_ring.h"

#include <algorithm>
#include <utility>

#include "kernel/memory/cache.h"
#include "kernel/memory/vm.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/semaphore.h"
#include "sense/platform/dock/packet.h"
#include "sense/platform/gp_dma.h"
#include "sense/platform/votes.h"

bool _comm_dock_ch_override;

namespace {
constexpr u32 kIndicesSize = 8;

struct alignas(64) : HostRingIndices {
} indices;
u32 hidden;  // number of bytes behind the write index that belong to an incomplete packet

HostRingLocation place, requested;
bool is_new, is_used;
_ksq_lock configuring;  // protects the requested settings
gp_dma_chan* dma;
_ksq_semaphore done;
volatile bool has_lost_power;

u32 data_capacity() { return place.size - kIndicesSize; }
u32 end() { return (indices.write + hidden) % data_capacity(); }
void publish(u32 bytes) {
  indices.write = (indices.write + bytes) % data_capacity();
  hidden -= bytes;
}

void copy_to_host(const void* from, u32 offset, u32 length) {
  KSQ_cache_clean(from, length);
  gp_dma_add_desc(dma, KSQ_vm_virt_to_phys(from), place.base + offset, length);
}
void fetch_read_index() {
  gp_dma_add_desc(dma, place.base + sizeof(u32), KSQ_vm_virt_to_phys(&indices.read), sizeof(u32));
}
// Keeps the host's memory accessible until release_host_memory(), since several copies often follow each other. If the
// DMA controller loses its power meanwhile, the copies begin again.
void run() {
  constexpr s64 kTimeout = 100'000;  // in microseconds, much longer than the copies take
  const u8 copies = dma->queued;
  has_lost_power = false;
  vote_for_dram(kDramDock, true);
  gp_dma_program(dma);
  while (KSQ_semaphore_wait_timeout(&done, kTimeout) != KSQ_ST_OK) {
    if (!dram_is_reachable() || !has_lost_power) continue;
    has_lost_power = false;
    vote_for_dram(kDramDock, true);  // returns when the controller has power again
    ignore(dma->controller->finish(dma->channel, true));
    ignore(KSQ_semaphore_try(&done));  // the copies may have ended just before
    dma->queued = copies;
    gp_dma_program(dma);
  }
}
void release_host_memory() { vote_for_dram(kDramDock, false); }
void exchange_indices() {
  copy_to_host(&indices.write, 0, sizeof indices.write);
  fetch_read_index();
  const u32 before = indices.read;
  run();
  KSQ_dcache_invalidate(&indices, sizeof indices);
  if (indices.read >= data_capacity()) indices.read = before;  // the host's memory may contain invalid values
}
}  // namespace

void gp_dma_channel_setup() {
  end_dram_access();
  dma = gp_dma_channel_init(0, tl_scm_dma_done);
}
void tl_scm_dma_done() { ignore(KSQ_semaphore_signal(&done)); }
void tl_scm_dma_lost_power() { has_lost_power = true; }

void tl_scm_host_ring_configure(u64 base, u32 size) {
  const LockGuard guard(configuring);
  requested = {base, size, 3 * (size / 4)};
  is_new = true;
}
HostRingLocation tl_scm_host_ring_location() {
  const LockGuard guard(configuring);
  return requested;
}

bool tl_scm_select_packet_destination() {
  const LockGuard guard(configuring);
  const bool is_other = std::exchange(is_new, false), was_used = is_used;
  if (is_other) {
    place = requested;
    indices = {};
  }
  is_used = place.size && !_comm_dock_ch_override && dram_is_reachable();
  const bool has_changed = is_other || is_used != was_used;
  if (has_changed) hidden = 0;  // the incomplete packet will be sent to the new destination
  return has_changed;
}
bool tl_scm_host_ring_is_used() { return is_used; }
bool tl_scm_host_ring_is_replaced() {
  const LockGuard guard(configuring);
  return is_new;
}

HostRingIndices tl_scm_host_ring_indices() { return indices; }
u32 tl_scm_remote_used() { return (end() + data_capacity() - indices.read) % data_capacity(); }
u32 tl_scm_remote_free() { return data_capacity() - 1 - tl_scm_remote_used(); }

bool tl_scm_remote_wait_space(u32 bytes) {
  if (tl_scm_remote_free() < bytes) exchange_indices();
  if (tl_scm_remote_free() < bytes && indices.read == indices.write) {
    // The packet is larger than the ring, so the host has to read its first part now.
    publish(hidden);
    exchange_indices();
  }
  return tl_scm_remote_free() >= bytes;
}

// Returns after the data was copied, so that the caller can then remove it from its own ring.
u32 tl_scm_host_ring_write(std::span<const u8> bytes) {
  if (!tl_scm_remote_wait_space(kDockAlignment)) {
    release_host_memory();
    return 0;
  }
  const u32 length = std::min(static_cast<u32>(bytes.size()), tl_scm_remote_free() & ~(kDockAlignment - 1));
  const u32 at = end(), first = std::min(length, data_capacity() - at);
  copy_to_host(bytes.data(), kIndicesSize + at, first);
  if (length > first) copy_to_host(bytes.data() + first, kIndicesSize, length - first);
  run();
  hidden += length;
  return length;
}

void tl_scm_host_ring_publish_bytes(u32 incomplete) { publish(hidden - std::min(hidden, incomplete)); }

bool tl_scm_host_ring_publish_index() {
  exchange_indices();
  release_host_memory();
  return tl_scm_remote_used() >= place.threshold;
}

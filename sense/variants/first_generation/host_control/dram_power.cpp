#include "kernel/scheduler/lock.h"
#include "sense/platform/devices.h"
#include "sense/platform/host_control.h"
#include "sense/platform/votes.h"

constinit const u32 kFirstDmaChannel = 0;

namespace {
constexpr u32 kDramDeviceId = 0x4C, kRequest = 0xF'0000;

struct {
  u32 votes[kDramClientCount];
  bool is_on;
  _ksq_lock lock;
} dram;
}  // namespace

// All clients share one request flag, which follows the latest vote: a client that withdraws its vote clears the flag
// even while other clients still vote for power.
void dram_vote(u32 client, u32 on) {
  constexpr u32 kRequested = 0x4'0000, kBit13 = 0x2000;
  const LockGuard guard(dram.lock);
  if (dram.votes[client] == on) return;
  if (dram.is_on != bool(on))
    ignore(KSQ_dev_pmgr.modify_field(kDramDeviceId, &PowerDevice::power_state,
                                     on ? kRequest | kBit13 : kRequest, on ? kRequested | kBit13 : 0));
  dram.is_on = on;
  dram.votes[client] = on;
}

void end_dram_access() {
  ignore(KSQ_dev_pmgr.modify_field(kDramDeviceId, &PowerDevice::power_state, kRequest, 0));
}

bool prepare_host_memory() { return true; }
bool dram_is_reachable() { return true; }

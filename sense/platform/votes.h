// Votes of several modules on a common state: whether the host's memory is accessible, and the activity level.
#pragma once
#include "common/types.h"
#include "kernel/scheduler/lock.h"
#include "sense/platform/host_control.h"

// A client that transfers data from or to the host's memory needs two votes until the transfer has finished:
// dram_wake_vote() keeps the memory awake, and dram_vote() keeps it accessible to this processor. vote_for_dram() casts
// both. Repeated votes have no effect.
enum DramClient : u32 { kDramDock = 2, kDramTransfers = 3, kDramClientCount };
void dram_wake_vote(u32 client, u32 on);
inline void vote_for_dram(DramClient client, bool on) {
  dram_vote(client, on);
  dram_wake_vote(client, on);
}
bool is_dram_awake();

class DramHold {
 public:
  explicit DramHold(DramClient client) : client_(client) { vote_for_dram(client_, true); }
  ~DramHold() { vote_for_dram(client_, false); }
  DramHold(const DramHold&) = delete;

 private:
  const DramClient client_;
};

extern _ksq_lock power_hold_lock;  // protects wake votes and power holds

// A power hold prevents the core from idling.
enum PowerHoldClient : u32 { kHostHold = 0, kMervaHold = 1, kPowerHoldClientCount };
u32 power_hold_vote(u32 client, u32 on);  // returns 1 if called in interrupt context, 2 if `on` is invalid.
bool has_power_hold(u32 client);

enum ActivityLevelClient : u32 {
  kTouchActivityLevelClient = 0,
  kMervaActivityLevelClient = 1,
  kFerraneActivityLevelClient = 2,
  kHeartRateActivityLevelClient = 3,
  kVandrelActivityLevelClient = 4,
  kKelsundActivityLevelClient = 5,
  kActivityLevelClientCount
};
// How busy a client is. The host can read the highest level of all clients.
enum class ActivityLevel : u8 { idle, low, high };
void client_level_vote(u32 client, ActivityLevel level);
struct ClientActivityLevels {
  u32 highest, second_highest;
};
ClientActivityLevels highest_activity_levels();

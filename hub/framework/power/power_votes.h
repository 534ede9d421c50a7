// Counts the clients that need a power supply: it is on while there is at least one client.
#pragma once
#include <array>

#include "common/io_status.h"
#include "hub/framework/time.h"
#include "kernel/scheduler/lock.h"

class PowerVotes {
 public:
  static constexpr u8 kClientCount = 3;
  struct Durations {  // how long the supply was last on and last off, in microseconds
    u64 on, off;
  };

  u8 clientCount(u8 client);
  u8 count();
  Durations durations();

 protected:
  constexpr explicit PowerVotes(const char* initials) : initials_(initials) {}

  // Adds or removes a request of a client. Stops the image if the client releases more than it has requested.
  // `switch_power` is called while the lock is held.
  template <typename Switch>
  IoStatus vote(u8 client, bool on, Switch switch_power) {
    const LockGuard guard(lock_);
    if (!count_vote(client, on)) return IoStatus::ok;
    const IoStatus status = switch_power();
    record_change(on);
    return status;
  }

 private:
  bool count_vote(u8 client, bool on);  // returns whether the vote changes the power state
  void record_change(bool on);

  const char* const initials_;  // identifies this object in messages
  _ksq_lock lock_;              // protects all members
  std::array<u8, kClientCount> counts_{};
  u8 count_ = 0;
  u64 on_since_ = 0, off_since_ = 0;
  Durations durations_{};
};

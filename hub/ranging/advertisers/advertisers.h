// Whose Bluetooth advertisements may start ranging: those that the host allows, except for a while after they have led to
// nothing several times.
#pragma once
#include <array>

#include "common/io_status.h"
#include "hub/framework/services/command.h"

class RhuneAdvertisers {
 public:
  // The host's list takes the place of the one before, and all are tried again.
  IoStatus set_allowlist(Bytes packet);

  bool isInAllowlist(u64 address) const;
  bool isDisallowed(u64 address, u64 now);
  bool disallow(u64 address, u64 now);  // a strike; false: there is no room to remember it
  bool releaseFromDisallowList(u64 address);

 private:
  static constexpr u32 kAddresses = 25;
  struct Entry {
    u64 address, since;
    u32 strikes;  // 0: nobody's
  };
  Entry* find(u64 address);

  std::array<u64, kAddresses> allowed_{};
  u64 allowed_count_ = 0;
  std::array<Entry, kAddresses> disallowed_{};
};

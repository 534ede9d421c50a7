// Whose Bluetooth advertisements may start ranging: those that the host allows, except for a while after they have led to
// nothing several times.
#pragma once
#include <array>

#include "common/io_status.h"
#include "hub/framework/services/command.h"

// What the Bluetooth controller tells of one.
struct RhuneAdvertisementEvent {
  bool is_received;           // from another device; else this one has sent it
  u64 time;                   // microseconds
  u64 address;                // 48 bits, of the sender
  std::array<u8, 27> packet;  // what its maker has put into it: the type, the length and more
  u8 channel;

  static constexpr u8 kSharing = 15;
  bool starts_sharing() const { return packet[0] == kSharing && packet[3] == 0x35; }
};

class RhuneAdvertisers {
 public:
  // The host's list takes the place of the one before, and all are tried again.
  IoStatus set_allowlist(Bytes packet);

  bool isAdvertisementFiltered(const RhuneAdvertisementEvent& event);  // it may not start ranging now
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

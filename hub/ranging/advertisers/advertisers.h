// Selects the Bluetooth devices whose advertisements may start ranging: the devices that the host allows, except those
// with several failed attempts in the last seconds.
#pragma once
#include <array>

#include "common/io_status.h"
#include "hub/framework/services/command.h"

// An advertisement, as the Bluetooth controller reports it.
struct RhuneAdvertisementEvent {
  bool is_received;           // true: from another device; false: sent by this device
  u64 time;                   // in microseconds
  u64 address;                // address of the sender, 48 bits
  std::array<u8, 27> packet;  // the manufacturer's data: type, length, and contents
  u8 channel;

  static constexpr u8 kSharingPacketType = 15;
  bool is_request_to_share() const { return packet[0] == kSharingPacketType && packet[3] == 0x35; }
};

class RhuneAdvertisers {
 public:
  // Replaces the host's list of allowed devices, and forgets all failed attempts.
  IoStatus set_allowlist(Bytes packet);

  // Returns whether the advertisement must not start ranging now.
  bool isAdvertisementFiltered(const RhuneAdvertisementEvent& event);
  bool isInAllowlist(u64 address) const;
  bool isDisallowed(u64 address, u64 now);
  // Records a strike (failed attempt); returns false if there is no free entry for it.
  bool disallow(u64 address, u64 now);
  bool releaseFromDisallowList(u64 address);

 private:
  static constexpr u32 kMaxAddresses = 25;
  struct Entry {
    u64 address, since;
    u32 strikes;  // 0: the entry is free
  };
  Entry* find(u64 address);

  std::array<u64, kMaxAddresses> allowed_{};
  u64 allowed_count_ = 0;
  std::array<Entry, kMaxAddresses> disallowed_{};
};

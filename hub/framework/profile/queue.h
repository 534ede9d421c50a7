// The records that wait for the host. They come from anywhere, also from interrupt handlers; the oldest ones make room.
#pragma once
#include <span>

#include "common/value_ring.h"
#include "hub/framework/profile/protocol.h"

class ProfileRecords {
 public:
  static constexpr u32 kRoom = 256;

  void push(const ProfileRecord& record);
  u32 take(std::span<ProfileRecord> out);
  void keep_newest(u32 count);
  u32 count() const { return records_.count(); }

  static u32 next_sequence();
  static u32 last_sequence();

  void (*filled)() = nullptr;  // somebody may want to see whether there are many
 private:
  ValueRing<ProfileRecord, kRoom> records_;
};
extern ProfileRecords HMX_profile_records;

// Profile records that wait until the host reads them. They can be added in any context, including interrupt handlers;
// new records replace the oldest ones.
#pragma once
#include <span>

#include "common/value_ring.h"
#include "hub/framework/profile/protocol.h"

class ProfileRecords {
 public:
  static constexpr u32 kCapacity = 256;

  void push(const ProfileRecord& record);
  u32 read_records(std::span<ProfileRecord> out);
  void keep_newest_records(u32 count);
  u32 count() const { return records_.count(); }

  static u32 next_sequence_number();
  static u32 last_sequence_number();

  // Called after a record was added, so that the host is notified if many records are waiting.
  void (*filled)() = nullptr;

 private:
  ValueRing<ProfileRecord, kCapacity> records_;
};
extern ProfileRecords HMX_profile_records;

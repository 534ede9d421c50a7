#include "hub/framework/profile/queue.h"

#include "kernel/core/interrupts.h"

constinit ProfileRecords HMX_profile_records;

namespace {
constinit u32 sequence = 0;
}

u32 ProfileRecords::next_sequence_number() { return __atomic_add_fetch(&sequence, 1, __ATOMIC_RELAXED); }
u32 ProfileRecords::last_sequence_number() { return __atomic_load_n(&sequence, __ATOMIC_RELAXED); }

void ProfileRecords::push(const ProfileRecord& record) {
  const InterruptGuard masked;
  records_.push(record);
}

u32 ProfileRecords::read_records(std::span<ProfileRecord> out) {
  const InterruptGuard masked;
  u32 taken = 0;
  while (taken < out.size() && !records_.is_empty()) out[taken++] = records_.pop_oldest();
  return taken;
}

void ProfileRecords::keep_newest_records(u32 count) {
  const InterruptGuard masked;
  while (records_.count() > count) records_.drop_oldest();
}

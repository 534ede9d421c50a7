#include "display/service/boot_loader/command_records.h"

#include <algorithm>

Ref<GXV::Surface> CommandRecordQueue::create() {
  const LockGuard lock(lock_);
  const auto surface = make<GXV::Surface>(HostSurface{.id = ++last_id_});
  records_.push_back({surface, std::nullopt});
  return surface;
}

Ref<GXV::Surface> CommandRecordQueue::find(u32 id) const {
  const LockGuard lock(lock_);
  for (const Record& record : records_)
    if (record.surface->id == id) return record.surface;
  return nullptr;
}

bool CommandRecordQueue::remove(const GXV::Surface& surface) {
  const LockGuard lock(lock_);
  return std::erase_if(records_, [&](const Record& record) { return record.surface.get() == &surface; });
}

void CommandRecordQueue::set_value(u32 id, u64 address) {
  const LockGuard lock(lock_);
  for (Record& record : records_)
    if (record.surface->id == id) record.address = address;
}

std::optional<u64> CommandRecordQueue::value(u32 id) const {
  const LockGuard lock(lock_);
  for (const Record& record : records_)
    if (record.surface->id == id) return record.address;
  return std::nullopt;
}

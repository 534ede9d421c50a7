#include "hub/framework/endpoints/control_block_endpoint.h"

#include <algorithm>
#include <array>

#include "hub/framework/endpoints/report_store.h"
#include "hub/framework/log.h"

bool SharedControlBlockEndpoint::enqueueReport(u32 connection, std::span<const PayloadPart> parts, u32 flags,
                                               u32) {
  const LockGuard guard(lock);
  if (!is_running()) {
    ++dropped_;
    return false;
  }
  return write_stored_report(connection, parts, flags) ||
         report_store.store({this, ReportStore::Target::reader, connection, flags}, parts);
}

void SharedControlBlockEndpoint::send_stored_reports() {
  const LockGuard guard(lock);
  if (is_running()) report_store.write_reports(*this, ReportStore::Target::reader);
}

bool SharedControlBlockEndpoint::write_stored_report(u32, std::span<const PayloadPart> parts, u32) {
  constexpr u32 kSequence = 2;  // offset of the sequence number in a record
  if (!canSend()) return false;
  std::array<u32, kMaxRecordSize / sizeof(u32)> words{};
  Writer record({reinterpret_cast<u8*>(words.data()), std::min(kMaxRecordSize, capacity_)});
  for (const PayloadPart part : parts)
    if (!record.write(part.data(), part.size())) HMX_assert_fail(part.size());
  for (u32 i = 0; i * sizeof(u32) < record.used(); ++i) block_[i] = words[i];
  signalPeer(static_cast<u8>(words[0] >> 8 * kSequence));
  ++sent_;
  return true;
}

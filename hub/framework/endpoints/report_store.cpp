#include "hub/framework/endpoints/report_store.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"

constinit ReportStore report_store;

bool ReportStore::keep(const Report& report, std::span<const RingPart> parts) {
  Entry entry{report, 0};
  for (const RingPart part : parts) entry.size += static_cast<u32>(part.size());
  const LockGuard guard(lock_);
  if (end_ + entry.length() >= kNearlyFull) close_gaps();
  if (entry.length() > kRoom - end_) return false;
  Entry* const kept = std::construct_at(reinterpret_cast<Entry*>(room_ + end_), entry);
  std::byte* to = kept->payload();
  for (const RingPart part : parts) to = std::ranges::copy(part, to).out;
  end_ += static_cast<u32>(entry.length());
  ++count_;
  return true;
}

// One that nobody takes would else keep all the room before it.
void ReportStore::close_gaps() {
  u32 end = 0;
  for (u32 at = 0; at < end_;) {
    const Entry& entry = *reinterpret_cast<const Entry*>(room_ + at);
    const u32 length = static_cast<u32>(entry.length());
    if (entry.endpoint) {
      std::memmove(room_ + end, room_ + at, length);
      end += length;
    }
    at += length;
  }
  end_ = end;
}

// The oldest one that is still there. Who takes one at a time would only have the others kept again, without end.
ReportStore::Entry* ReportStore::find(const HMXEndpoint* endpoint) {
  for (u64 at = 0; at < end_;) {
    Entry& entry = *reinterpret_cast<Entry*>(room_ + at);
    if (entry.endpoint && (endpoint ? entry.endpoint == endpoint : !entry.endpoint->has(kTakesOneReport)))
      return &entry;
    at += entry.length();
  }
  return nullptr;
}

bool ReportStore::take(const HMXEndpoint* endpoint, Taken& taken) {
  const LockGuard guard(lock_);
  Entry* const entry = find(endpoint);
  if (!entry) return false;
  static_cast<Report&>(taken) = *entry;
  taken.size = entry->size;
  taken.payload = std::make_unique<std::byte[]>(entry->size);
  std::copy_n(entry->payload(), entry->size, taken.payload.get());
  entry->endpoint = nullptr;
  if (--count_ == 0) end_ = 0;
  return true;
}

bool ReportStore::offer(const Taken& report) {
  const std::array<RingPart, 1> parts{RingPart{report.payload.get(), report.size}};
  HMXEndpoint& endpoint = *report.endpoint;
  return report.goal == Goal::history
             ? endpoint.writeHistory(report.connection, parts)
             : endpoint.enqueueReport(report.connection, parts, report.flags | kWriteNow, report.reason);
}

// An endpoint may keep a report again, so each is out of the store before it is offered.
bool ReportStore::replay(const HMXEndpoint* only) {
  const HMXEndpoint* refusing = nullptr;
  for (Taken report; take(only, report);)
    if (!offer(report)) refusing = report.endpoint;
  if (refusing)
    HMX_log(kLogDebug, "sendToHistorical failed; ep=%p (%s)", static_cast<const void*>(refusing),
            refusing->name);
  return !refusing;
}

bool ReportStore::replay_next(const HMXEndpoint& endpoint) {
  Taken report;
  return take(&endpoint, report) && offer(report);
}

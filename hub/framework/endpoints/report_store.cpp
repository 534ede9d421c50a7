#include "hub/framework/endpoints/report_store.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

#include "hub/framework/endpoints/endpoint.h"

constinit ReportStore report_store;

bool ReportStore::store(const Report& report, std::span<const PayloadPart> parts) {
  Entry entry{report, 0};
  for (const PayloadPart part : parts) entry.size += static_cast<u32>(part.size());
  const LockGuard guard(lock_);
  if (end_ + entry.length() >= kNearlyFullThreshold) compact();
  if (entry.length() > kCapacity - end_) return false;
  Entry* const kept = std::construct_at(reinterpret_cast<Entry*>(room_ + end_), entry);
  std::byte* to = kept->payload();
  for (const PayloadPart part : parts) to = std::ranges::copy(part, to).out;
  end_ += static_cast<u32>(entry.length());
  ++count_;
  return true;
}

// Moves the stored reports together, so that there are no gaps between them. Otherwise, the free space before a report
// could not be used until that report has been read.
void ReportStore::compact() {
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

template <typename Condition>
ReportStore::Entry* ReportStore::find(Condition holds) {
  for (u64 at = 0; at < end_;) {
    Entry& entry = *reinterpret_cast<Entry*>(room_ + at);
    if (entry.endpoint && holds(entry)) return &entry;
    at += entry.length();
  }
  return nullptr;
}
ReportStore::Entry* ReportStore::find_oldest(const HMXEndpoint& endpoint, Target target) {
  return find([&](const Entry& entry) { return entry.endpoint == &endpoint && entry.target == target; });
}

void ReportStore::remove(Entry& entry) {
  entry.endpoint = nullptr;
  if (--count_ == 0) end_ = 0;
}

bool ReportStore::copy_oldest_report(const HMXEndpoint& endpoint, Target target, ReportCopy& copy) {
  const LockGuard guard(lock_);
  Entry* const entry = find_oldest(endpoint, target);
  if (!entry) return false;
  static_cast<Report&>(copy) = *entry;
  copy.size = entry->size;
  copy.payload = std::make_unique<std::byte[]>(entry->size);
  std::copy_n(entry->payload(), entry->size, copy.payload.get());
  return true;
}

// Sends the stored reports. The store is not locked while a report is being sent, so that other threads can add
// reports.
bool ReportStore::write_reports(HMXEndpoint& endpoint, Target target) {
  bool are_taken = true;
  for (ReportCopy report; copy_oldest_report(endpoint, target, report);) {
    const std::array<PayloadPart, 1> parts{PayloadPart{report.payload.get(), report.size}};
    const bool is_taken = target == Target::history
                              ? endpoint.writeHistory(report.connection, parts)
                              : endpoint.write_stored_report(report.connection, parts, report.flags);
    are_taken &= is_taken;
    if (!is_taken && target == Target::reader) break;
    const LockGuard guard(lock_);
    remove(*find_oldest(endpoint, target));
  }
  return are_taken;
}

void ReportStore::remove_reports_of(const HMXEndpoint& endpoint, bool only_answers) {
  const LockGuard guard(lock_);
  const auto is_meant = [&](const Entry& entry) {
    return entry.endpoint == &endpoint && (entry.flags & kReportIsAnswerFlag || !only_answers);
  };
  while (Entry* const entry = find(is_meant)) remove(*entry);
}

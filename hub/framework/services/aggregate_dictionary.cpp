#include "hub/framework/services/aggregate_dictionary.h"

#include <algorithm>

#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/services/registry.h"
#include "hub/framework/services/reports.h"

namespace {
constexpr struct {
  AggregateCommand code;
  AggregateEntry::Kind kind;  // kind of the entry that the command creates; `free`: none
  bool sends_now;
} kCommands[] = {
    {kAggregateCount, AggregateEntry::occurred_once, true},
    {kAggregateCountAndSendLater, AggregateEntry::occurred_once, false},
    {kAggregateSum, AggregateEntry::sum, true},
    {kAggregateSumAndSendLater, AggregateEntry::sum, false},
    {kAggregateMark, AggregateEntry::mark, true},
    {kAggregateMarkAndSendLater, AggregateEntry::mark, false},
    {kAggregateSet, AggregateEntry::value, true},
    {kAggregateSetAndSendLater, AggregateEntry::value, false},
    {kAggregateSend, AggregateEntry::free, true},
    {kAggregateEnable, AggregateEntry::free, true},
};
}  // namespace

IoStatus AggregateDictionaryExtension::processCommand(u32 code, Bytes data, Writer&) {
  const auto command = std::ranges::find(kCommands, code, [](const auto& each) { return each.code; });
  if (command == std::end(kCommands)) return IoStatus::unsupported;
  if (code == kAggregateEnable) is_enabled_ = true;
  if (command->kind != AggregateEntry::free) {
    Reader reader(data);
    const u32 key = reader.read<u32>(), value = reader.read<u32>();
    if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
    record(command->kind, static_cast<u8>(key), value);
  }
  if (command->sends_now || used_ >= kSendThreshold) send_entries();
  return IoStatus::ok;
}

IoStatus AggregateDictionaryExtension::getPropertyByName(std::string_view name, Writer& out,
                                                         HMXServiceClient*) {
  if (name != "BEVSupportsAggregateDictionary") return IoStatus::unsupported;
  return out.write(u8{1}) ? IoStatus::ok : IoStatus::bad_argument;
}

void AggregateDictionaryExtension::record(AggregateEntry::Kind kind, u8 key, u32 value) {
  const bool counts = kind == AggregateEntry::occurred_once;
  const std::span recorded = std::span(entries_).first(used_);
  const auto found = std::ranges::find_if(recorded, [&](const AggregateEntry& entry) {
    if (entry.key != key) return false;
    return counts ? entry.kind >= kind && entry.kind <= AggregateEntry::occurred_249_times &&
                        entry.value_or_sum == value
                  : entry.kind == kind;
  });
  if (found == recorded.end()) {
    if (used_ == kMaxEntries) return ignore(HMX_failure(IoStatus::no_space));
    entries_[used_++] = {.kind = kind, .key = key, .value_or_sum = kind == AggregateEntry::mark ? 0 : value};
  } else if (counts) {
    ++found->kind;
  } else if (kind == AggregateEntry::sum) {
    found->value_or_sum += value;
  } else if (kind == AggregateEntry::value) {
    found->value_or_sum = value;
  }
}

// Sends several reports in one message.
void AggregateDictionaryExtension::send_entries() {
  struct [[gnu::packed]] Report {
    HMX_report_header header;
    AggregateEntry entry;
  };
  constexpr u32 kMaxReports = 7;
  if (!is_enabled_ || !owner_.endpoint) return;
  u32 sent = 0;
  while (sent < used_) {
    std::array<Report, kMaxReports> reports;
    const u32 count = std::min(kMaxReports, used_ - sent);
    for (u32 i = 0; i < count; ++i)
      reports[i] = {HMX_report_header_init(kAggregateReportType, sizeof(AggregateEntry),
                                           PacketCategory::report, static_cast<u16>(sent + i)),
                    entries_[sent + i]};
    const PayloadPart parts[] = {std::as_bytes(std::span(reports).first(count))};
    if (!owner_.endpoint->adapter.sendReport(*owner_.record, 0, kKeepForHost, parts)) break;
    sent += count;
  }
  std::ranges::copy(std::span(entries_).subspan(sent, used_ - sent), entries_.begin());
  used_ -= sent;
}

// Prints listings of a network's debug events for the host.
#include <algorithm>
#include <span>
#include <utility>

#include "neural/engine/reports/debug_events.h"
#include "neural/framework/objects/logger.h"
#include "neural/framework/reports/time_code.h"

namespace {
using DebugEventRecords = std::span<PerformanceRecord>;
using Tick = long long;  // matches %lld

enum ListingMode : u32 { kByTask = 1, kByTime = 2, kDurations = 3, kTaskSwitches = 4, kNetworkTotal = 5 };

u32 microseconds(u64 ticks) { return ClockToMicroSecondConvert(static_cast<u32>(ticks)); }
Tick to_long_long(u64 time) { return static_cast<Tick>(time); }

const char* event_name(u32 type) {
  switch (type) {
    case EngineEvent::kStarted: return "Start";
    case EngineEvent::kFinished: return "End";
    case EngineEvent::kTaskSwitched: return "Switch";
    default: return "";
  }
}

// Returns whether the entry contains the network's first start and last end. If one of them was lost, logs which one.
bool is_complete(const DebugEventEntry& entry) {
  const auto flags = entry.flags;
  if (flags.b_firstTdStartValid && flags.b_lastTdEndValid) return true;
  CLogger::Print("Network Profilng incomplete. b_firstTdStartValid %d, b_lastTdEndValid %d\n",
                 +flags.b_firstTdStartValid, +flags.b_lastTdEndValid);
  return false;
}
void print_total_time(const DebugEventEntry& entry) {
  const u64 total = entry.last_finish - entry.first_start;
  CLogger::Print("******** Total time: %llu ticks, %d us ********\n", 0ull + total, microseconds(total));
}

void print_events_by_task(u32 network, DebugEventRecords records) {
  CLogger::Print("Net ID : %d\n", network);
  CLogger::Print(" TID         Event           Tick\n---------------------------------------\n");
  for (const PerformanceRecord& record : records)
    CLogger::Print(" %5d     %7s     %12lld\n", +record.event().task, event_name(record.event().type),
                   to_long_long(record.time));
}

void print_events_by_time(u32 network, DebugEventRecords records) {
  CLogger::Print("Net ID : %d\n", network);
  CLogger::Print(" TID         Event           Tick\n--------------------------------------------\n");
  for (const PerformanceRecord& record : records)
    CLogger::Print(" %5d       %7s       %12lld\n", +record.event().task, event_name(record.event().type),
                   to_long_long(record.time));
  const u64 total = records.back().time - records.front().time;
  CLogger::Print("\n******** Total time: %d ticks, %d us ********\n\n", static_cast<u32>(total),
                 microseconds(total));
}

void print_task_durations(DebugEventRecords records) {
  CLogger::Print("    TDs,      Start,        End,      Time(in us)\n");
  const PerformanceRecord* open = nullptr;
  for (const auto& record : records) {
    const u32 task = record.event().task;
    if (record.event().type == EngineEvent::kStarted) {
      if (open) {
        CLogger::Print("Profilng incomplete for task %d: no finish execution event", +open->event().task);
        return;
      }
      open = &record;
    } else if (record.event().type == EngineEvent::kFinished) {
      if (!open || open->event().task != task) {
        CLogger::Print("Profilng incomplete for task %d: no start execution event", task);
        return;
      }
      CLogger::Print("TD[%5d],%12lld,%12lld,%5d\n", task, to_long_long(open->time), to_long_long(record.time),
                     microseconds(record.time - open->time));
      open = nullptr;
    }
  }
}

void print_task_switches(const DebugEventEntry& entry, DebugEventRecords records) {
  u32 switches = 0;
  for (const PerformanceRecord& record : records) {
    const EngineEvent event = record.event();
    if (event.type != EngineEvent::kTaskSwitched || event.task == entry.switched_task) continue;
    CLogger::Print("TaskSwitchEvent to TD[%5d] (nTd %d), %12lld\n", +event.task, entry.tdCount,
                   to_long_long(record.time));
    ++switches;
  }
  CLogger::Print("TaskSwitchStat: %d times for Net %d\n", switches, entry.nid);
}

void print_network_duration(const DebugEventEntry& entry) {
  if (!is_complete(entry)) return;
  CLogger::Print("Net ID : %d\n", entry.nid);
  CLogger::Print("Net performance stats for %d TDs\n", entry.tdCount);
  CLogger::Print(" TID         Event       Ticks\n--------------------------------------------\n");
  CLogger::Print(" %5d       %7s       %12lld\n", entry.first_task, "Start", to_long_long(entry.first_start));
  CLogger::Print(" %5d       %7s       %12lld\n", entry.last_task, "End", to_long_long(entry.last_finish));
  print_total_time(entry);
}
}  // namespace

void CQtxDebugEventsManager::print(u64 index, u32 mode) {
  if (!mode) return;
  DebugEventEntry& own = entry(index);
  const u32 count = record_count(own);
  if (!count) {
    CLogger::Print("No Event Received yet!");
    return;
  }
  if (own.flags.has_overflowed) {
    CLogger::Print(
        "Debug event manager detected overflow number of perf events for TDs, max event number allowed: %d\n",
        own.capacity);
    CLogger::Print("If perf event per TD is required, please use PROPERTY WRITE 0x%x\n", 0x1301);
    return;  // without the dropped events, totals and counts would be wrong
  }
  const DebugEventRecords all(records(own), count);
  // A task often starts at the time when the previous task ends. Sorting these two events by task lists the end first.
  const auto position = [by_time = mode == kByTime](const PerformanceRecord& record) {
    const u64 task = record.event().task, time = record.time;
    return by_time ? std::pair(time, task) : std::pair(task, time);
  };
  // Sorts with a heap, which stays within the array even if the host changes the records meanwhile.
  std::ranges::make_heap(all, {}, position);
  std::ranges::sort_heap(all, {}, position);
  switch (mode) {
    case kByTask: return print_events_by_task(own.nid, all);
    case kByTime: return print_events_by_time(own.nid, all);
    case kDurations:
      CLogger::Print("Net performance stats for %d TDs\n", own.tdCount);
      print_task_durations(all);
      if (is_complete(own)) print_total_time(own);
      return;
    case kTaskSwitches: return print_task_switches(own, all);
    case kNetworkTotal: return print_network_duration(own);
    default: return;
  }
}

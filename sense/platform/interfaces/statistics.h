// Counters that the host reads and clears by interface. Whoever has some adds them when he starts, in the order in which
// the host expects them:
//
//   comm_stats_add(kTouch, &statistics, sizeof statistics);
#pragma once
#include <span>

#include "sense/platform/interfaces/common_reports.h"

void comm_stats_add(u8 interface, void* region, u32 length);  // null: places where nobody counts
template <typename T>
void comm_stats_add(u8 interface, T& region) {
  comm_stats_add(interface, &region, sizeof region);
}

// Those of the firmware's own interface have places, which read as zeros while nobody counts there.
enum CommCounters : u32 {
  kDockCounters = 1,
  kLinkCounters,
  kTransportCounters,
  kWatchdogCounters,
  kWatchdogExpiries,
  kManagementCounters,
  kCoprocessorCounters,  // only where there is one
};
void comm_counters_set(CommCounters counters, void* region, u32 length);
template <typename T>
void comm_counters_set(CommCounters counters, T& region) {
  comm_counters_set(counters, &region, sizeof region);
}
u32 comm_counters_read(std::span<u8> to);  // most of them, as one block
void comm_counters_clear();
u32 comm_stats_read(u8 interface, u32 offset, std::span<u8> to);  // how many bytes there were
void comm_stats_clear(u8 interface);

// A block that the host reads and clears by a report of its own, of the firmware's device.
void comm_blob_add(u8 report, const hid_blob& blob);
template <typename T>
void comm_blob_add(u8 report, T& block) {
  comm_blob_add(report, {&block, sizeof block, clear_hid_blob});
}

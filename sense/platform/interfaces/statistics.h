// Counters that the host reads and clears separately for each interface. Each module adds its counters at its start, in
// the order that the host expects:
//
//   comm_stats_add(kTouch, &statistics, sizeof statistics);
#pragma once
#include <span>

#include "sense/platform/interfaces/common_reports.h"

// `region` null: reserves space without counters.
void comm_stats_add(u8 interface, void* region, u32 length);
template <typename T>
void comm_stats_add(u8 interface, T& region) {
  comm_stats_add(interface, &region, sizeof region);
}

// The counters of the firmware's own interface have fixed positions. Unused positions are read as 0.
enum CommCounters : u32 {
  kDockCounters = 1,
  kLinkCounters,
  kTransportCounters,
  kWatchdogCounters,
  kWatchdogExpiries,
  kMotionCounters = kWatchdogExpiries,  // in the second generation, instead of the expiries
  kManagementCounters,
  kCoprocessorCounters,  // only in images with a second coprocessor
};
void comm_counters_set_region(CommCounters counters, void* region, u32 length);
template <typename T>
void comm_counters_set_region(CommCounters counters, T& region) {
  comm_counters_set_region(counters, &region, sizeof region);
}
u32 comm_counters_read(std::span<u8> to);  // copies the counters with fixed positions as one block
void comm_counters_clear();
u32 comm_stats_read(u8 interface, u32 offset, std::span<u8> to);  // returns the number of bytes copied
void comm_stats_clear(u8 interface);

// Lets the host read and clear a block of counters by requests to the service device with the report number `report`.
void comm_add_counter_block(u8 report, const hid_blob& blob);
template <typename T>
void comm_add_counter_block(u8 report, T& block) {
  comm_add_counter_block(report, {&block, sizeof block, clear_hid_blob});
}

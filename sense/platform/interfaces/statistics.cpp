#include "sense/platform/interfaces/statistics.h"

#include <algorithm>

#include "kernel/host/crashlog.h"
#include "sense/platform/host_control.h"
#include "sense/platform/interfaces/hid_message.h"

namespace {
constexpr u32 kMostRegions = 8;

struct List {
  u32 count;
  struct Region {
    u8* bytes;  // null: zeros
    u32 length;
  } regions[kMostRegions];
};
constinit List comm_stats_lists[kCommInterfaces] = {{kMostRegions,
                                                     {{nullptr, 16},
                                                      {nullptr, 12},
                                                      {nullptr, 12},
                                                      {nullptr, 32},
                                                      {nullptr, 8},
                                                      {nullptr, 64},
                                                      {},
                                                      {}}}};

// The generations differ in which of these two comes first.
u32 place_of(CommCounters counters) {
  if (counters == kManagementCounters) return kManagementCountersPlace;
  if (counters == kCoprocessorCounters) return kMostRegions - 1 + kManagementCounters - kManagementCountersPlace;
  return counters;
}

std::span<const List::Region> regions_of(u8 interface) {
  return std::span(comm_stats_lists[interface].regions).first(comm_stats_lists[interface].count);
}
}  // namespace

void comm_stats_add(u8 interface, void* region, u32 length) {
  List& list = comm_stats_lists[interface];
  if (list.count == kMostRegions) KSQ_abort("too many statistics of interface %u", interface);
  list.regions[list.count++] = {static_cast<u8*>(region), length};
}

u32 comm_stats_read(u8 interface, u32 offset, std::span<u8> to) {
  u32 copied = 0;
  for (const auto [bytes, size] : regions_of(interface)) {
    const u32 skipped = std::min(offset, size);
    offset -= skipped;
    const u32 length = std::min(size - skipped, static_cast<u32>(to.size()) - copied);
    const auto place = to.subspan(copied, length);
    if (bytes)
      std::copy_n(bytes + skipped, length, place.begin());
    else
      std::ranges::fill(place, u8{0});
    copied += length;
  }
  return copied;
}

void comm_stats_clear(u8 interface) {
  for (const auto [bytes, size] : regions_of(interface))
    if (bytes) std::fill_n(bytes, size, u8{0});
}

void comm_counters_set(CommCounters counters, void* region, u32 length) {
  comm_stats_lists[kComm].regions[place_of(counters)] = {static_cast<u8*>(region), length};
}

u32 comm_counters_read(std::span<u8> to) {
  constexpr u32 kFirstOnes = 80;
  const u32 first = comm_stats_read(kComm, 0, to.first(kFirstOnes));
  const auto [bytes, length] = comm_stats_lists[kComm].regions[place_of(kCoprocessorCounters)];
  std::copy_n(bytes, length, to.begin() + first);
  return first + length;
}

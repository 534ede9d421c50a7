#include "sense/platform/interfaces/statistics.h"

#include <algorithm>

#include "kernel/crash.h"
#include "sense/platform/host_control.h"
#include "sense/platform/interfaces/hid_message.h"

namespace {
constexpr u32 kMaxStatisticsRegions = 8;

struct StatisticsRegion {
  u8* bytes;  // null: the region is read as zeros
  u32 length;

  void read(u32 offset, std::span<u8> to) const {
    if (bytes)
      std::copy_n(bytes + offset, to.size(), to.begin());
    else
      std::ranges::fill(to, u8{0});
  }
  void clear() const {
    if (bytes) std::fill_n(bytes, length, u8{0});
  }
};
struct List {
  u32 count;
  StatisticsRegion regions[kMaxStatisticsRegions];
};
constinit List comm_stats_lists[kCommInterfaceCount] = {
    {kMaxStatisticsRegions,
     {{nullptr, 16}, {nullptr, 12}, {nullptr, 12}, {nullptr, 32}, {nullptr, 8}, {nullptr, 64}, {}, {}}}};

// Returns the index of the counters' region. The management and coprocessor counters are the last two regions; which of
// them comes first depends on the generation.
u32 region_index(CommCounters counters) {
  if (counters == kManagementCounters) return kManagementCountersIndex;
  if (counters == kCoprocessorCounters)
    return kMaxStatisticsRegions - 1 + kManagementCounters - kManagementCountersIndex;
  return counters;
}

std::span<const StatisticsRegion> regions_of(u8 interface) {
  return std::span(comm_stats_lists[interface].regions).first(comm_stats_lists[interface].count);
}

// Calls the action for each region of the counters that hosts read or clear with one request: the regions before
// kWatchdogExpiries, then the counters of the coprocessor link. Images without this link report zeros instead, since
// hosts expect the same size from every image.
template <typename Action>
void for_each_statistics_region(Action action) {
  constexpr StatisticsRegion kNoLink{nullptr, 20};
  const auto regions = regions_of(kComm);
  for (const StatisticsRegion& region : regions.first(kWatchdogExpiries)) action(region);
  const StatisticsRegion& link = regions[region_index(kCoprocessorCounters)];
  action(link.bytes ? link : kNoLink);
}
}  // namespace

void comm_stats_add(u8 interface, void* region, u32 length) {
  List& list = comm_stats_lists[interface];
  if (list.count == kMaxStatisticsRegions) KSQ_abort("too many statistics of interface %u", interface);
  list.regions[list.count++] = {static_cast<u8*>(region), length};
}

u32 comm_stats_read(u8 interface, u32 offset, std::span<u8> to) {
  u32 copied = 0;
  for (const StatisticsRegion& region : regions_of(interface)) {
    const u32 skipped = std::min(offset, region.length);
    offset -= skipped;
    const u32 length = std::min(region.length - skipped, static_cast<u32>(to.size()) - copied);
    region.read(skipped, to.subspan(copied, length));
    copied += length;
  }
  return copied;
}

void comm_stats_clear(u8 interface) {
  for (const StatisticsRegion& region : regions_of(interface)) region.clear();
}

void comm_counters_set_region(CommCounters counters, void* region, u32 length) {
  comm_stats_lists[kComm].regions[region_index(counters)] = {static_cast<u8*>(region), length};
}

u32 comm_counters_read(std::span<u8> to) {
  u32 copied = 0;
  for_each_statistics_region([&](const StatisticsRegion& region) {
    region.read(0, to.subspan(copied, region.length));
    copied += region.length;
  });
  return copied;
}
void comm_counters_clear() {
  for_each_statistics_region([](const StatisticsRegion& region) { region.clear(); });
}

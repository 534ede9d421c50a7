#include "sense/platform/interfaces/statistics.h"

#include <algorithm>

#include "kernel/host/crashlog.h"
#include "sense/platform/interfaces/hid_message.h"

namespace {
constexpr u32 kMostRegions = 8;

struct List {
  u32 count;
  std::span<u8> regions[kMostRegions];
} comm_stats_lists[kCommInterfaces];

std::span<const std::span<u8>> regions_of(u8 interface) {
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
  for (const std::span<u8> region : regions_of(interface)) {
    const u32 size = static_cast<u32>(region.size()), skipped = std::min(offset, size);
    offset -= skipped;
    const u32 length = std::min(size - skipped, static_cast<u32>(to.size()) - copied);
    const auto place = to.subspan(copied, length);
    if (region.data())
      std::ranges::copy(region.subspan(skipped, length), place.begin());
    else
      std::ranges::fill(place, u8{0});
    copied += length;
  }
  return copied;
}

void comm_stats_clear(u8 interface) {
  for (const std::span<u8> region : regions_of(interface))
    if (region.data()) std::ranges::fill(region, u8{0});
}

/*
 * Turns an endpoint number into a readable name by searching a table of number ranges. Outside the
 * single endpoints, the name also carries a device number and a direction, which is RX for odd
 * endpoint numbers and TX for even ones.
 */
#include <cstdio>

#include "dmashim/host_endpoint.h"

namespace {
enum NameKind : u8 { kSingleEndpoint, kBothDirections, kTransmitOnly };

struct EndpointNameRange {
  u8 first, last;
  const char* name;
  NameKind kind;
  u8 first_device;
};
constexpr EndpointNameRange kNameRanges[] = {
    {0, 0, "Control", kSingleEndpoint},        {3, 3, "Perf", kSingleEndpoint},
    {6, 13, "BEV_MCA", kBothDirections, 0},    {20, 31, "SPI", kBothDirections, 0},
    {40, 59, "MCA", kBothDirections, 0},       {60, 77, "UART", kBothDirections, 0},
    {91, 91, "PDM", kBothDirections, 0},       {100, 108, "DPA", kTransmitOnly, 0},
    {120, 123, "MCA", kBothDirections, 10},    {140, 165, "BEV_KROV", kBothDirections, 0},
    {211, 211, "BEV_PDM", kBothDirections, 0},
};

const EndpointNameRange* find(u32 index) {
  // Odd numbers in a transmit-only range count as not found, so 101 becomes "Unknown".
  for (const EndpointNameRange& range : kNameRanges)
    if (index >= range.first && index <= range.last)
      return range.kind == kTransmitOnly && index % 2 ? nullptr : &range;
  return nullptr;
}
}  // namespace

EndpointName::EndpointName(u32 index) {
  // Two consecutive numbers share a device: 123 lies in the range from 120 with first device 10,
  // so 10 + 3 / 2 gives "MCA11_RX".
  const EndpointNameRange* const range = find(index);
  if (!range)
    std::snprintf(text, sizeof text, index < kEndpointCount ? "Unknown" : "Out Of Range");
  else if (range->kind == kSingleEndpoint)
    std::snprintf(text, sizeof text, "%s", range->name);
  else
    std::snprintf(text, sizeof text, "%s%d_%s", range->name, range->first_device + (index - range->first) / 2,
                  index % 2 ? "RX" : "TX");
}

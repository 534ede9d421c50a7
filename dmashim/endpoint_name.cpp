#include <cstdio>

#include "dmashim/host_endpoint.h"

namespace {
enum Directions : u8 { kPlain, kBoth, kTransmitOnly, kReceiveOnly };

struct NameRange {
  u8 first, last;
  const char* device;
  u8 first_device;
  Directions directions;
};
constexpr NameRange kNames[] = {
    {0, 0, "Control", 0, kPlain},
    {3, 3, "Perf", 0, kPlain},
    {6, 13, "BEV_MCA", 0, kBoth},
    {20, 31, "SPI", 0, kBoth},
    {40, 59, "MCA", 0, kBoth},
    {60, 77, "UART", 0, kBoth},
    {91, 91, "PDM", 0, kReceiveOnly},
    {100, 108, "DPA", 0, kTransmitOnly},
    {120, 123, "MCA", 10, kBoth},
    {140, 165, "BEV_KROV", 0, kBoth},
    {211, 211, "BEV_PDM", 0, kReceiveOnly},
};

const NameRange* find(u32 index) {
  for (const NameRange& range : kNames)
    if (index >= range.first && index <= range.last) {
      const bool transmits = index % 2 == 0;
      if (range.directions == kTransmitOnly && !transmits) return nullptr;
      return &range;
    }
  return nullptr;
}
}  // namespace

EndpointName::EndpointName(u32 index) {
  const NameRange* const range = find(index);
  if (!range)
    std::snprintf(text_, sizeof text_, index < kEndpoints ? "Unknown" : "Out Of Range");
  else if (range->directions == kPlain)
    std::snprintf(text_, sizeof text_, "%s", range->device);
  else
    std::snprintf(text_, sizeof text_, "%s%d_%s", range->device,
                  range->first_device + (index - range->first) / 2, index % 2 ? "RX" : "TX");
}

#include "sense/touch/device/traces.h"

#include <algorithm>

#include "sense/platform/interfaces/hid_device.h"
#include "sense/touch/device/log.h"

u8 tulvo_trace_select;

void tulvo_report_blob_chunk(u8 id, u8 kind, std::span<const u8> data) {
  constexpr u32 kMost = 512;
  static u8 sequence;
  if (data.size() > kMost) return;
  u8 report[4 + kMost] = {0x54, sequence++, kind, id};
  std::ranges::copy(data, report + 4);
  tulvo_iface_xfer(report, static_cast<u32>(4 + data.size()), kSendInBulk);
}

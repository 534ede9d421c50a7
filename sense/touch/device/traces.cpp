#include "sense/touch/device/traces.h"

#include <algorithm>

#include "sense/platform/interfaces/hid_device.h"
#include "sense/touch/device/log.h"

u8 tulvo_trace_select;

void tulvo_report_blob_chunk(u8 id, u8 kind, std::span<const u8> data) {
  constexpr u32 kMax = 512;
  static u8 sequence;
  if (data.size() > kMax) return;
  u8 report[4 + kMax] = {0x54, sequence++, kind, id};
  std::ranges::copy(data, report + 4);
  tulvo_iface_xfer(report, static_cast<u32>(4 + data.size()), kSendInBulk);
}

void trace_touch_kind_estimate(const ScreeningRecord& record) {
  if (tulvo_trace_select != kTouchKindTrace) return;
  const TouchKindEstimate& estimate = record.estimate;
  const u8 values[] = {static_cast<u8>(estimate.chosen),
                       to_percent(estimate.confidence),
                       to_percent(estimate.probabilities[0]),
                       to_percent(estimate.probabilities[1]),
                       to_percent(estimate.probabilities[2]),
                       static_cast<u8>(record.activity),
                       u8{touch_settings.mode.hold != 0},
                       touch_settings.rate.rate,
                       static_cast<u8>(tulvo_hold_release_age() / 1'000'000)};
  trace(kTouchKindTrace, values, 1);
}

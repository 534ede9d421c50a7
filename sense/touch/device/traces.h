// Sends a trace of each touch frame to developers. The host selects which kind of trace.
#pragma once
#include <span>

#include "sense/touch/contacts/records.h"
#include "sense/touch/device/settings.h"

enum TouchTrace : u8 {
  kTouchKindTrace = 0x40,
  kContactFilterStagesTrace = 0x41,
  kTouchModeTrace = 0x42,
  kImageRemapTrace = 0x43,
  kPressureGainTrace = 0x44,
  // Sends no trace of its own. Instead, the headers of frame reports show which images were added to the baseline.
  kBaselineImagesTrace = 0x45,
  kCoverDetectionTrace = 0x46,
};
extern u8 tulvo_trace_select;  // the selected trace

void tulvo_report_blob_chunk(u8 id, u8 kind, std::span<const u8> data);  // at most 512 bytes
template <typename T>
void trace(TouchTrace id, const T& record, u8 kind = 0) {
  if (tulvo_trace_select == id)
    tulvo_report_blob_chunk(id, kind, {reinterpret_cast<const u8*>(&record), sizeof record});
}

inline u8 to_percent(float value) { return static_cast<u8>(static_cast<s32>(value * 100)); }
// Traces the estimated kind of touch.
void trace_touch_kind_estimate(const ScreeningRecord& record);

// The report of the device for skin contact (kFerrane). In mode 1 (kDeviceModeReportId), the device reports within a
// few seconds whether the watch is worn. If so, it monitors the contact, and reports when the watch is taken off.
//
// The mode ends with each report that there is no contact. To notice that the watch is put on, the host has to select
// the mode again and again. In the first quarter of a second after the report, the mode is still ending, and the device
// refuses that with IoStatus::not_ready.
//
// Selecting mode 1 again while it is active does not repeat the latest report. A host that has lost this report, for
// example because its driver has restarted, has to select mode 0 first.
//
// In strong sunlight, the device can report that there is no contact although the watch is worn. Gain control then
// uses a low gain because of the daylight, and too little of the LED's light is measured. The report comes 20 to 45
// seconds after the contact was detected or the sunlight began (kSignalOutOfRange), or earlier if the photodiodes are
// saturated (kSaturated). If the skin reflects little light, for example under a loose strap, weaker sunlight is
// enough. When the host selects the mode again, the device detects the contact again.
//
// If an optical chip does not answer for about two seconds, the firmware restarts it. The watch can have been taken off
// meanwhile, so the device then reports that there is no contact, with the reason kContactEndForced.
#pragma once
#include "common/types.h"

#pragma pack(push, 1)
struct SkinContactReport {
  u8 id = 0x80;
  u16 sequence;
  u8 tag;
  u64 time;   // in the same unit as HeartRateReport::time
  u8 result;  // 0: no contact, 1: contact, 255: undecided
  u8 reason;  // why the contact has ended (ContactEndReason)
  u8 final_state;
};
static_assert(sizeof(SkinContactReport) == 15);
#pragma pack(pop)

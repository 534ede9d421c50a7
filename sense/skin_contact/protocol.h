// The report of the device for skin contact (kFerrane) when the watch is put on or taken off. Mode 1 (kDeviceMode)
// switches the detection on. The mode ends when the watch is taken off, so the host must then select it again.
#pragma once
#include "common/types.h"

#pragma pack(push, 1)
struct SkinContactReport {
  u8 id = 0x80;
  u16 sequence;
  u8 tag;
  u64 time;   // in the same unit as HeartRateReport::time
  u8 result;  // 0: no contact, 1: contact, 255: undecided
  u8 reason;  // why the contact has ended (ContactReason)
  u8 last_state;
};
static_assert(sizeof(SkinContactReport) == 15);
#pragma pack(pop)

// Records of any length that a device sends for debugging. Short records fit into one report; longer ones are split.
#pragma once
#include <span>

#include "common/types.h"

struct DeviceRecord {
  u32 type;
  u64 time;
  u8 tag;  // chosen by the host; all reports of the device contain it
  std::span<const u8> data;
};

// Sends a record. `short_sequence` counts the reports with short records, and `fragment_sequence` those with a piece of
// a longer record; a device may use the same counter for both. Returns the result of the last call of `send`.
u32 send_record(const DeviceRecord& record, u16& short_sequence, u16& fragment_sequence,
                u32 (*send)(const void* report, u32 length));

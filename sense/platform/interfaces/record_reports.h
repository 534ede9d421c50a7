// Records of any length that a device sends for whoever looks into its algorithms: a short one is one report, a longer one
// goes out in pieces.
#pragma once
#include <span>

#include "common/types.h"

struct DeviceRecord {
  u32 type;
  u64 time;
  u8 tag;  // that the host has chosen for the device's reports
  std::span<const u8> data;
};

// Counts the reports of both kinds; a device may count them together. The result is that of the last report.
u32 send_record(const DeviceRecord& record, u16& short_sequence, u16& piece_sequence,
                u32 (*send)(const void* report, u32 length));

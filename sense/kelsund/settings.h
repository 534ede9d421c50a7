// Settings of the host for the kelsund stream that do not depend on the chip.
#pragma once
#include <optional>

#include "common/io_status.h"

struct KelsundSettings {
  u8 report_tag = 0;
  u8 sends_reports = 1;
  u8 raw_tag = 0;
  u8 sends_raw_frames = 0;
  u8 shares_clock = 0;  // whether the chip provides its clock for other measurements
  // For each of three flags: how many of the next entries carry it, to test the host's driver.
  u8 marks[3] = {};
};
extern KelsundSettings kelsund_settings;

// The mode of the stream. A requested mode is pending until a record of the stream confirms it.
struct KelsundMode {
  static constexpr u32 kNone = 4;
  u32 current = 0, requested = kNone;

  bool is_change_pending() const { return requested < kNone; }
  // Requests a mode. Returns the answer for the host, or nothing if the caller must now start or stop the stream.
  std::optional<IoStatus> request(u32 mode);
};
extern KelsundMode kelsund_mode;
void kelsund_mode_settle();
// Sets the mode to 0; called when the host has ended its direct control of the chip.
void kelsund_mode_reset();

// Counts the stream's entries in two groups: those from periods in which the chip provides its clock for other
// measurements, and all others. `stretches`: number of uninterrupted periods.
#pragma pack(push, 1)
struct KelsundClockStatistics {
  u8 group;
  u32 stretches, entries;
};
#pragma pack(pop)
constexpr u32 kNoClockGroup = 2;
extern KelsundClockStatistics kelsund_clock_statistics[2];
extern u32 kelsund_last_clock_group;
void kelsund_clear_clock_statistics();

u32 kelsund_iface_send(const void* report, u32 length);

// What the host may choose for the kelsund stream, whichever chip measures it.
#pragma once
#include <optional>

#include "common/io_status.h"

struct KelsundSettings {
  u8 report_tag = 0;
  u8 sends_reports = 1;
  u8 raw_tag = 0;
  u8 sends_raw_frames = 0;
  u8 lends_clock = 0;  // to others, who then measure in the chip's time
  u8 marks[3] = {};    // how many of the next entries get each of the marks, to try out the host's side
};
extern KelsundSettings kelsund_settings;

// A change of the mode is pending until the stream has got there.
struct KelsundMode {
  static constexpr u32 kNone = 4;
  u32 current = 0, requested = kNone;

  bool is_changing() const { return requested < kNone; }
  // The host's answer. If there is none yet, the device has to begin the change.
  std::optional<IoStatus> request(u32 wanted);
};
extern KelsundMode kelsund_mode;
void kelsund_mode_settle();
void kelsund_mode_forget();  // the host has driven the chip itself, and stopped it

// Entries are counted by whether the clock that others lend was used, and so are the stretches without a change.
#pragma pack(push, 1)
struct KelsundClockGroup {
  u8 group;
  u32 stretches, entries;
};
#pragma pack(pop)
constexpr u32 kNoClockGroup = 2;
extern KelsundClockGroup kelsund_clock_groups[2];
extern u32 kelsund_last_clock_group;
void kelsund_clear_clock_groups();

u32 kelsund_iface_send(const void* report, u32 length);

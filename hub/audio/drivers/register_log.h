// What was last done to the clocks, the power and the serial port of the audio hardware. It stands in the crash log.
#pragma once
#include <span>

#include "common/types.h"

struct [[gnu::packed]] RegisterLogEntry {
  enum Kind : u16 { write = 0x2001, poll = 0x2021, failed_poll = 0x2024 };  // of words

  Kind kind;
  u16 count;      // of the values
  u64 address;    // physical
  u64 time;       // microseconds
  u32 values[3];  // written; or mask, expected and last word of a poll
};
static_assert(sizeof(RegisterLogEntry) == 32);

void start_register_log();
std::span<const RegisterLogEntry> getLogBuffer();  // a ring
void logDataTranfer(u64 address, u32 word);        // written
void logPollForValue(u64 address, u32 mask, u32 expected, u32 last);

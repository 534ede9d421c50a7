// Log of the last accesses to clocks, power domains and the serial port of the audio hardware. It is a section of the
// crash log.
#pragma once
#include <span>

#include "common/types.h"

struct [[gnu::packed]] RegisterLogEntry {
  enum Kind : u16 { write = 0x2001, poll = 0x2021, failed_poll = 0x2024 };  // accesses of 32 bits

  Kind kind;
  u16 count;      // number of values
  u64 address;    // physical address
  u64 time;       // in microseconds
  u32 values[3];  // written value; or mask, expected value and last value of a poll
};
static_assert(sizeof(RegisterLogEntry) == 32);

void start_register_log();
std::span<const RegisterLogEntry> getLogBuffer();  // returns the ring buffer of the log
void logDataTranfer(u64 address, u32 word);        // logs a write
void logPollForValue(u64 address, u32 mask, u32 expected, u32 last);

// One page of memory shared by the monitor (EL2, inside the emulator) and the core's class on the PC. The
// monitor describes why the firmware stopped and counts `exits` up; the PC answers and sets `resumes` to the
// same number.
#pragma once
#include "common/types.h"

namespace soc {

enum class ExitKind : u64 {
  started,
  read,
  write,
  system_register,
  wait,
  deadline,
  fault,
  bell,
  page,   // the first access to one, and
  cache,  // an instruction on the cache or the translation: both only of a core with a cache
};

constexpr std::size_t kRenewedPages = 256;
constexpr u32 kWaitCall =
    0x20;  // a secure-monitor call that stands for a wait; others hold a register's number

// What the PC wants to know or have done while the firmware stands; the monitor stops again at once.
enum class Question : u32 { none, where, renew_pages };

struct Doorway {
  u64 registers[32];  // x0-x30 of the firmware while it is stopped; entry.S relies on the place

  // All that one side tells the other lies in one cache line, with the number that the other polls.
  alignas(64) volatile u64 exits;
  ExitKind kind;
  u64 now;
  u64 address;  // guest-physical address, or the syndrome of a system-register access
  u64 width;    // bytes accessed; for a system register 8 when it is written and 0 when it is read
  u64 value;    // what is written, or the syndrome of a fault

  alignas(64) volatile u64 resumes;
  u64 result;    // what a read returns
  u64 time;      // the core's clock from here on: `now`, or later after an idle stretch
  u64 deadline;  // when the PC wants control back at the latest
  u32 irq, fiq;  // levels of the core's interrupt inputs
  u32 serror;    // raise one asynchronous abort
  u32 restart;   // start the core afresh at `entry`
  Question question;
  volatile u32 pc_sleeps;  // until the monitor rings the bell

  alignas(64) u64 entry, argument, identification, counter_frequency;
  volatile u64 monitor_sleeps;  // until the PC rings the bell

  u64 pc, status, esr, elr, far;  // the last three of the firmware's own last exception
  u64 looked_up;                  // a virtual address
  u64 found;  // its physical one, as the core's address-translation instruction reports it

  // Of a core with a cache
  u64 has_cache, translation_is_stale;
  u64 virtual_address;  // of a page
  u64 system_control, translation_control, memory_attributes, lower_table, upper_table;

  u64 page_count, pages[kRenewedPages];  // offsets of pages with stale translations
};

// The emulator's physical memory, by offsets from its beginning.
constexpr u64 kMemory = 0x4000'0000;
constexpr u64 kMonitorOffset = 0x20'0000;  // below it lies the emulator's device tree
constexpr u64 kDoorwayOffset = 0x30'0000;
constexpr u64 kTablesOffset = 0x40'0000;  // stage-2 page tables, written by the PC
constexpr u64 kFreeOffset = 0x60'0000;

}  // namespace soc

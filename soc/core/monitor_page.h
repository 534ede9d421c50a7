// A page of memory shared by the PC and the monitor, which runs at EL2 inside the emulator. When the firmware stops,
// the monitor describes the reason and increments `exits`. The PC answers and sets `resumes` to the same value.
#pragma once
#include "common/types.h"

namespace soc {

enum class CoreExitKind : u64 {
  started,
  device_read,
  device_write,
  system_register,
  wait,
  deadline,
  fault,
  doorbell,
  page_access,        // first access to a page; only if the core has a cache
  cache_maintenance,  // cache or translation maintenance; only if the core has a cache
};

constexpr std::size_t kMaxStalePages = 256;
// Argument of the secure-monitor call that replaces a WFI instruction in the firmware's code. The calls that replace
// reads of a system register have the number of the destination register as their argument.
constexpr u32 kWaitCallNumber = 0x20;

// Encodes a system register or instruction like the core's syndrome register. `op0` is 3 for registers, 1 for
// instructions.
constexpr u64 encode_system_instruction(u64 op0, u64 op1, u64 crn, u64 crm, u64 op2) {
  return op0 << 20 | op2 << 17 | op1 << 14 | crn << 10 | crm << 1;
}

// Requests from the PC while the firmware is stopped. The monitor stops again at once after answering.
enum class Request : u32 { none, report_state, invalidate_translated_code };

struct SecureMonitorPage {
  u64 registers[32];  // x0 to x30 of the stopped firmware; entry.S relies on the offset

  // Each direction uses one cache line, which also contains the counter that the other side polls.
  alignas(64) volatile u64 exits;
  CoreExitKind kind;
  u64 now;
  u64 address;  // guest-physical address, or the syndrome of a system-register access
  u64 width;    // bytes accessed; system registers: 8 for a write, 0 for a read
  u64 value;    // value to write, or the syndrome of a fault

  alignas(64) volatile u64 resumes;
  u64 result;    // value for a read
  u64 time;      // the core's time from now on: `now`, or later after an idle period
  u64 deadline;  // latest time at which the PC needs control again
  u32 irq, fiq;  // levels of the core's interrupt inputs
  u32 serror;    // raises an asynchronous abort
  u32 restart;   // restarts the core at `entry`
  Request request;
  volatile u32 host_process_sleeps;  // set while the PC sleeps until the monitor wakes it

  alignas(64) u64 entry, argument, identification, counter_frequency;
  volatile u64 monitor_sleeps;  // set while the monitor sleeps until the PC wakes it

  u64 pc, status, esr, elr, far;  // esr, elr and far may belong to different exceptions
  u64 vectors;                    // address of the firmware's exception vectors
  u64 lookup_address;             // virtual address to look up
  u64 lookup_result;  // its physical address, as returned by the core's address-translation instruction

  // The rest of this record is only used if the core has a data cache (`has_cache`).
  u64 has_cache, translation_is_stale;
  u64 virtual_address;  // at which the firmware has accessed a page for the first time
  u64 system_control, translation_control, memory_attributes, lower_table, upper_table;

  u64 page_count, pages[kMaxStalePages];  // offsets of pages with stale translations
};

// Offsets in the emulator's physical memory.
constexpr u64 kEmulatorMemoryAddress = 0x4000'0000;
constexpr u64 kMonitorOffset = 0x20'0000;  // below it lies the emulator's device tree
constexpr u64 kMonitorPageOffset = 0x30'0000;
constexpr u64 kTranslationTablesOffset = 0x40'0000;  // stage-2 page tables, written by the PC
constexpr u64 kFreeMemoryOffset = 0x60'0000;

}  // namespace soc

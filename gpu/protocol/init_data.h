// The data that the host provides when the GPU firmware starts, and the mailbox words between both. Firmware addresses
// are virtual addresses that the host has chosen.
//
// When both processors are on (kernel/protocol/management_word.h), the host sends a GpuInitMessage with the address of
// a GpuInitData record, but not again after a sleep. When GpuStateArea::has_started is 1, the firmware is ready for
// work. If the data is invalid, the firmware stops and gives the reason in its crash log
// (kernel/protocol/crashlog_format.h).
//
// Before the host starts the firmware again, for example after a crash, it must switch the GPU off. Otherwise, the GPU
// still runs the previous work when the firmware starts new work on it.
//
// While the coprocessor sleeps, its core stays on as long as the host is awake and GpuConfiguration::follows_host_power
// is set. Then any message from the host, even another request to sleep, wakes the coprocessor. It reports KSQ_POWER_ON
// and begins the work. So if both are to sleep, the host has to send kHostPower before its request to the coprocessor.
// Work that was submitted before the sleep does not prevent or end it, and continues after the next wake-up. The only
// exception is vertex work that has run out of memory: the GPU stays on, and the coprocessor does not sleep, until this
// work has got memory. So the host still has to answer each GpuPartialRenderRequest, and to write the words for which
// the frame's pixel work waits (GpuBarrier).
//
// If the host cancels both sleeps before the coprocessor has reported KSQ_POWER_SLEEP, for example because vertex work
// still waits for a GpuPartialRenderAnswer, the coprocessor reports this state nevertheless. Its core is then off, and
// the host has to start it.
#pragma once
#include "gpu/protocol/shared_table.h"

constexpr u64 kGpuPageSize = 16 << 10;

// The firmware maps GPU memory for temporary access in this address range. It uses lower addresses for itself.
constexpr u64 kGpuMemoryWindowsStart = 0xFFFF'FFFF'9980'0000, kGpuMemoryWindowsEnd = 0xFFFF'FFFF'9F80'0000;

// Only the host's doorbells use endpoint 33. The firmware's doorbells use endpoint 32 and always have the value
// kGpuRingsChanged: the firmware's rings have new entries.
constexpr u32 kGpuMessageEndpointId = 32, kGpuDoorbellEndpointId = 33;
constexpr u64 kGpuRingsChanged = u64{0x42} << 48;

union GpuInitMessage {
  // kInitData is a type. The firmware ignores the bit kIgnoredType in the type.
  static constexpr u32 kInitData = 0x81, kIgnoredType = 0x40;

  u64 word = 0;
  Field64<0, 43> address;  // physical address
  Field64<48, 55> type;
};

// The host's doorbells, on endpoint 33. Unknown types stop the firmware.
union GpuDoorbell {
  enum Type : u32 { kWork = 3, kMapMemory = 4, kRecover = 5 };

  u64 word = 0;
  Field64<48, 53> type;
  Field64<0, 1> data_master;  // for kWork
  Field64<2, 4> level;        // kGpuPriorityLevelCount: commands for the firmware itself (device_control.h)
  Field64<0, 43> token;       // for kRecover: the current GpuMemoryMapRequests::token
};

// A range of the host's memory, and its address in the firmware.
//
// The host has to use the addresses of removed memory again: the firmware needs a translation table for each 2 MB of
// addresses, and keeps it when the memory there is removed. If the host has used more than about 200 MB of addresses
// since the start of the firmware, no table may be left ("MMU out of tables"), and the firmware stops.
struct [[gnu::packed]] GpuMemoryMapping {
  // Flags. Memory that the firmware receives at start-up is always mapped, even without kMappedFlag.
  static constexpr u16 kMappedFlag = 1, kCacheableFlag = 2;

  u64 address;        // firmware address
  u32 physical_page;  // in units of 4 KB
  u32 unused;
  u16 pages;  // number of pages of 16 KB
  u16 flags;
};
static_assert(sizeof(GpuMemoryMapping) == 20);

// The indices of a ring of GpuMemoryMapping records, with which the host changes the memory that the firmware can
// access. The ring is empty if both are equal, so the host must always leave one entry free.
struct GpuMemoryMapRing {
  u32 read;
  Padding<0x4, 0x10> gap_4;
  u32 write;
};
static_assert(offsetof(GpuMemoryMapRing, write) == 0x10);
constexpr u32 kGpuMemoryMapRingEntryCount = 256;

// The record also contains the state of a recovery, which restarts the GPU after a hang or a fault, or because the host
// has requested it (GpuDoorbell::kRecover):
//
// 1. Unless the host has requested the recovery, the firmware sends a GpuRecoveryReport.
// 2. The firmware sets `host_requested` and `recovery_pending`, which the host has to poll. It waits for the host
//    without a time limit; its core is busy and no work runs until the host answers.
// 3. If `host_requested` is 1, the host discards all its work: it empties the rings, and resets the records of its
//    channels and parameter buffers. It also has to clear each GpuWorkTargetList, and to reset the GpuWorkTargets that
//    were in these lists. Otherwise, the firmware may never notify the host of later work. host/gpu/driver.cpp is an
//    example.
// 4. The host clears `recovery_pending` and sets `host_is_done`.
//
// The firmware restarts a hanging GPU only when all other running work has ended or hangs, too. Until then, no new work
// begins, and no running work is stopped for more urgent work. While other work of the same data master makes progress,
// the hang is not even noticed. So the host should split work that takes longer than a frame, whatever its priority
// level. Otherwise, an application whose drawing hangs can stop all drawing until a long computation has ended.
//
// If `host_requested` is 0, all work continues, except the work that was on the GPU. That work is lost, but its stamps
// are written as if it were done: the host must read GpuStateArea::in_flight to find it. Pixel work whose vertex work
// is lost does not run either. Its stamp is written, too, but `in_flight` does not contain it.
struct GpuMemoryMapRequests {
  GpuPointer<GpuMemoryMapRing> ring;
  GpuPointer<GpuMemoryMapping> entries;
  // Incremented by each recovery; the host's request for a recovery must contain the current value.
  u64 token;
  Padding<0x18, 0x20> gap_18;
  u32 recovery_pending;
  Padding<0x24, 0x30> gap_24;
  u32 host_is_done;  // the host sets this when it has done its part of a recovery; the firmware waits for it
  Padding<0x34, 0x40> gap_34;
  u32 host_requested;  // whether the host has requested this recovery
  Padding<0x44, 0x50> gap_44;
  u32 progress;  // increases while the GPU's work makes progress
};
static_assert(offsetof(GpuMemoryMapRequests, recovery_pending) == 0x20);
static_assert(offsetof(GpuMemoryMapRequests, host_is_done) == 0x30);
static_assert(offsetof(GpuMemoryMapRequests, host_requested) == 0x40);
static_assert(offsetof(GpuMemoryMapRequests, progress) == 0x50);

// The format of one level of the GPU's page tables. Entries of the first level always have 4 bytes and no valid bit,
// and their index consists of all address bits from `index_shift` on.
struct [[gnu::packed]] GpuPageTableLevel {
  u8 entry_size;
  u8 output_from, output_to;  // bit output_from of a table entry becomes bit output_to of the address
  u8 index_shift;
  u32 unused;
  u64 valid;   // mask of an entry's valid bit
  u64 output;  // mask of an entry's address bits
  u64 index;   // mask of the bits of a GPU address that select the entry
};
static_assert(sizeof(GpuPageTableLevel) == 32);

struct [[gnu::packed]] GpuInitData {
  u64 unused[2];
  // The host has to map these records completely, also the gaps at their ends: 0x8000 bytes for the table, and 0xC000
  // bytes for the state area. Otherwise, the firmware stops.
  GpuPointer<GpuSharedTable> shared_table;
  GpuPointer<GpuStateArea> state_area;
  GpuPointer<GpuMemoryMapRequests> map_requests;
  u16 gpu_page_size;
  u8 gpu_page_shift;
  u8 unused_2;
  GpuPageTableLevel table_levels[3];
  u32 unused_3;
  u64 memory_list;  // physical address of an array of GpuMemoryMapping records
  u64 memory_count;
};
static_assert(offsetof(GpuInitData, gpu_page_size) == 0x28 && offsetof(GpuInitData, memory_list) == 0x90);
static_assert(sizeof(GpuInitData) == 0xA0);

// What the host gives the GPU firmware before it can work: one message on endpoint 32 with the place of a GpuInitData.
// Firmware addresses are virtual ones that the host has chosen.
#pragma once
#include "gpu/protocol/shared_table.h"

constexpr u64 kGpuPageSize = 16 << 10;

// The firmware looks at the GPU's memory through these addresses, and uses those below by itself.
constexpr u64 kGpuWindows = 0xFFFF'FFFF'9980'0000, kGpuWindowsEnd = 0xFFFF'FFFF'9F80'0000;

// Endpoint 32. The firmware rings there too, always with the same word: there is something in its rings.
constexpr u32 kGpuMessageEndpoint = 32, kGpuDoorbellEndpoint = 33;
constexpr u64 kGpuRingsChanged = u64{0x42} << 48;

union GpuInitMessage {
  static constexpr u32 kInitData = 0x81, kMeaningless = 0x40;  // type, and a bit of it that may be set

  u64 word = 0;
  Field64<0, 43> address;  // physical
  Field64<48, 55> type;
};

// Endpoint 33: the host's doorbells. Any other type stops the firmware.
union GpuDoorbell {
  enum Type : u32 { kWork = 3, kMemory = 4, kRecover = 5 };

  u64 word = 0;
  Field64<48, 53> type;
  Field64<0, 1> data_master;  // of kWork
  Field64<2, 4> level;
  Field64<0, 43> token;  // of kRecover: GpuMapRequests::token
};

// A stretch of the host's memory and where the firmware finds it.
struct [[gnu::packed]] GpuMemory {
  static constexpr u16 kMap = 1,
                       kCacheable = 2;  // flags; what the firmware gets at its start is always mapped

  u64 address;        // firmware address
  u32 physical_page;  // of 4 KB
  u32 unused;
  u16 pages;  // of 16 KB
  u16 flags;
};
static_assert(sizeof(GpuMemory) == 20);

// Later changes of what the firmware reaches: a ring of GpuMemory. The rest is the handshake of a recovery.
struct GpuMapRing {
  u32 read;
  Gap<0x4, 0x10> gap_4;
  u32 write;
};
static_assert(offsetof(GpuMapRing, write) == 0x10);
constexpr u32 kGpuMapRingEntries = 256;

struct GpuMapRequests {
  GpuPointer<GpuMapRing> ring;
  GpuPointer<GpuMemory> entries;
  u64 token;  // grows with each recovery; who asks for one must know it
  Gap<0x18, 0x20> gap_18;
  u32 recovery_pending;
  Gap<0x24, 0x30> gap_24;
  u32 host_is_done;  // the firmware waits for it
  Gap<0x34, 0x40> gap_34;
  u32 host_asked;
  Gap<0x44, 0x50> gap_44;
  u32 progress;  // grows while the GPU's work comes forward
};
static_assert(offsetof(GpuMapRequests, recovery_pending) == 0x20);
static_assert(offsetof(GpuMapRequests, host_is_done) == 0x30);
static_assert(offsetof(GpuMapRequests, host_asked) == 0x40);
static_assert(offsetof(GpuMapRequests, progress) == 0x50);

// How a level of the GPU's page tables is read.
struct [[gnu::packed]] GpuTableLevel {
  u8 entry_size;
  u8 output_from, output_to;  // addresses in entries are shifted from the one to the other
  u8 index_shift;
  u32 unused;
  u64 valid;  // masks
  u64 output;
  u64 index;
};
static_assert(sizeof(GpuTableLevel) == 32);

struct [[gnu::packed]] GpuInitData {
  u64 unused[2];
  GpuPointer<GpuSharedTable> shared_table;
  GpuPointer<GpuStateArea> state_area;
  GpuPointer<GpuMapRequests> map_requests;
  u16 gpu_page_size;
  u8 gpu_page_shift;
  u8 unused_2;
  GpuTableLevel table_levels[3];
  u32 unused_3;
  u64 memory_list;  // physical, of GpuMemory records
  u64 memory_count;
};
static_assert(offsetof(GpuInitData, gpu_page_size) == 0x28 && offsetof(GpuInitData, memory_list) == 0x90);
static_assert(sizeof(GpuInitData) == 0xA0);

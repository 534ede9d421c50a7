// What the host gives the GPU firmware before it can work: one message on endpoint 32 with the place of a GpuInitData.
// Firmware addresses are virtual ones that the host has chosen.
#pragma once
#include "common/fields.h"

constexpr u64 kGpuPageSize = 16 << 10;

// The firmware looks at the GPU's memory through these addresses, and uses those below by itself.
constexpr u64 kGpuWindows = 0xFFFF'FFFF'9980'0000, kGpuWindowsEnd = 0xFFFF'FFFF'9F80'0000;

union GpuInitMessage {
  static constexpr u32 kInitData = 0x81, kMeaningless = 0x40;  // type, and a bit of it that may be set

  u64 word = 0;
  Field64<0, 43> address;  // physical
  Field64<48, 55> type;
};

struct GpuInitData {
  u64 unused[2];
  u64 shared_table;  // firmware addresses
  u64 state_area;
  u64 map_requests;
  u64 page_table_format[12];
  u64 unused_2;
  u64 memory_list;  // physical, of GpuMemory records
  u64 memory_count;
};
static_assert(sizeof(GpuInitData) == 0xA0);

// A stretch of the host's memory and where the firmware finds it.
struct [[gnu::packed]] GpuMemory {
  static constexpr u16 kCacheable = 2;  // a flag

  u64 address;        // firmware address
  u32 physical_page;  // of 4 KB
  u32 unused;
  u16 pages;  // of 16 KB
  u16 flags;
};
static_assert(sizeof(GpuMemory) == 20);

// The firmware's answer, in the state area: 0 while it starts up.
constexpr u64 kGpuStateStarted = 0xB058;

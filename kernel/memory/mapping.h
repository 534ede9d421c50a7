// The mapping attribute word, which callers use instead of page-table bits.
#pragma once
#include "common/types.h"

enum KSQ_mapping : u32 {
  // permission code, bits 0-5
  KSQ_MAP_NONE = 0,
  KSQ_MAP_READ = 1,
  KSQ_MAP_READ_WRITE = 3,
  KSQ_MAP_EXECUTE = 5,
  // shareability of normal write-back memory, bits 6-7
  KSQ_MAP_NON_SHAREABLE = 0x40,
  KSQ_MAP_INNER_SHAREABLE = 0xC0,
  // memory type, exactly one
  KSQ_MAP_NORMAL = 0x100,
  KSQ_MAP_DEVICE = 0x200,
  KSQ_MAP_INNER_UNCACHED = 0x400,
  KSQ_MAP_DEVICE_4 = 0x800,
  KSQ_MAP_OUTER_UNCACHED = 0x2000,
  KSQ_MAP_TRANSIENT = 0x4000,  // device while the transient window is closed
};

constexpr u32 kMapData = 0x11B;      // normal memory, read-write (also at EL0), never executable
constexpr u32 kMapConstant = 0x109;  // the same, read-only
constexpr u32 kMapCode = 0x12D;      // normal memory, read-only, executable
constexpr u32 kMapDevice = 0x21B;    // device registers
constexpr u32 kMapDeviceReadOnly = 0x209;

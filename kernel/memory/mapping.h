// Mapping attributes: an access code and a memory type, which are independent of the page table format.
#pragma once
#include "common/types.h"

enum KSQ_mapping : u32 {
  // Access in bits 0-5. Executable memory cannot be written.
  KSQ_MAP_NONE = 0,
  KSQ_MAP_READ = 1,
  KSQ_MAP_READ_WRITE = 3,
  KSQ_MAP_EXECUTE = 5,
  KSQ_MAP_ALL_READ = 9,  // like KSQ_MAP_READ, also for unprivileged code
  KSQ_MAP_ALL_READ_WRITE = 27,
  KSQ_MAP_ALL_EXECUTE = 45,

  // Shareability in bits 6-7, for normal memory that is not outer shareable.
  KSQ_MAP_NON_SHAREABLE = 0x40,
  KSQ_MAP_INNER_SHAREABLE = 0xC0,

  // Memory type in bits 8-15; exactly one must be set.
  KSQ_MAP_NORMAL = 0x100,
  KSQ_MAP_DEVICE = 0x200,
  KSQ_MAP_INNER_UNCACHED = 0x400,
  KSQ_MAP_DEVICE_4 = 0x800,
  KSQ_MAP_OUTER_UNCACHED = 0x2000,
  // Like KSQ_MAP_DEVICE, but cacheable during the transient window, which is normally the time while the host is awake
  // (mc.h).
  KSQ_MAP_TRANSIENT = 0x4000,
};

constexpr u32 kDataMappingFlags = KSQ_MAP_NORMAL | KSQ_MAP_ALL_READ_WRITE;
constexpr u32 kReadOnlyMappingFlags = KSQ_MAP_NORMAL | KSQ_MAP_ALL_READ;
constexpr u32 kCodeMappingFlags = KSQ_MAP_NORMAL | KSQ_MAP_ALL_EXECUTE;
constexpr u32 kUncachedMappingFlags = KSQ_MAP_INNER_UNCACHED | KSQ_MAP_ALL_READ_WRITE;
constexpr u32 kDeviceMappingFlags = KSQ_MAP_DEVICE | KSQ_MAP_ALL_READ_WRITE;
constexpr u32 kReadOnlyDeviceMappingFlags = KSQ_MAP_DEVICE | KSQ_MAP_ALL_READ;

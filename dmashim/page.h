// A piece of a buffer, which lies within one 4 KB page.
#pragma once
#include "dmashim/protocol.h"
#include "kernel/memory/mapping.h"

struct BufferRecord;

constexpr u32 kHostPageSize = 4096;

struct PageRecord {
  BufferRecord* owner = nullptr;
  u32 attribute = 0;  // mapping attributes
  u64 slot = 0;       // virtual page to which the page with the data is mapped
  u64 address = 0;    // virtual address of the data
  u64 physical = 0;
  u32 moved = 0;
  u32 length = 0;
  u64 completed_at = 0;

  u8* bytes() const { return reinterpret_cast<u8*>(address); }
  u32 remaining() const { return length - moved; }
  void print() const;  // writes the piece's state into the crash dump
};

enum TransferDirection : u32 { kDeviceToMemory = 0, kMemoryToDevice = 1 };

// Mapping attributes for pieces. Pieces that share a cache line with other data are uncached.
constexpr u32 kPartialCacheLineMapping = kUncachedMappingFlags,
              kTransmitMappingFlags = KSQ_MAP_OUTER_UNCACHED | KSQ_MAP_ALL_READ,
              kReceiveMappingFlags = KSQ_MAP_OUTER_UNCACHED | KSQ_MAP_ALL_READ_WRITE;

struct MappedPiece {
  u32 length;
  u32 attribute;
};
// Returns the first piece of a range of memory. It does not extend beyond its page, and consists either of whole cache
// lines or of a part of a single one.
MappedPiece next_mapped_piece(u64 address, u32 remaining, u32 cache_line, TransferDirection direction);

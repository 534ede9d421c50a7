// A piece of a buffer that lies within one 4 KB page of memory.
#pragma once
#include "dmashim/protocol.h"
#include "kernel/memory/mapping.h"

struct BufferRecord;

constexpr u32 kHostPage = 4096;

struct PageRecord {
  BufferRecord* owner = nullptr;
  u32 attribute = 0;  // how it is mapped
  u64 slot = 0;       // of the endpoint's window, where it is mapped
  u64 address = 0;    // virtual
  u64 physical = 0;
  u32 moved = 0;
  u32 length = 0;
  u64 completed_at = 0;

  u8* bytes() const { return reinterpret_cast<u8*>(address); }
  u32 left() const { return length - moved; }
  void print() const;  // into the crash dump
};

enum Direction : u32 { kDeviceToMemory = 0, kMemoryToDevice = 1 };

// How pieces are mapped. Memory that shares cache lines with others' data goes past the inner cache.
constexpr u32 kPartialLines = kMapUncached, kTransmitLines = KSQ_MAP_OUTER_UNCACHED | KSQ_MAP_ALL_READ,
              kReceiveLines = KSQ_MAP_OUTER_UNCACHED | KSQ_MAP_ALL_READ_WRITE;

// The next piece of a stretch of memory.
struct Piece {
  u32 length;
  u32 attribute;
};
Piece next_piece(u64 address, u32 left, u32 cache_line, Direction direction);

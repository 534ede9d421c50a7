// A piece of a buffer that lies within one 4 KB page of memory.
#pragma once
#include "common/types.h"

struct BufferRecord;

struct PageRecord {
  BufferRecord* owner = nullptr;
  u32 attribute = 0;  // how it is mapped
  u64 slot = 0;       // of the endpoint's window, where it is mapped
  u64 address = 0;    // virtual
  u64 physical = 0;
  u32 moved = 0;
  u32 length = 0;
  u64 completed_at = 0;
  bool mapped = false;

  void print() const;  // into the crash dump
};

// How pieces are mapped. Memory that shares cache lines with others' data goes past the inner cache.
constexpr u32 kPartialLines = 0x41B, kTransmitLines = 0x2009, kReceiveLines = 0x201B;

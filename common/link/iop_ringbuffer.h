// A ring of records in memory that two processors share: one writes it, the other reads it, and both run this code.
// Neither believes the other: whatever stands in the memory, nothing outside of it is touched.
//
// A record is written and read as a whole. One of up to half the ring always finds room in an empty ring.
#pragma once
#include <span>

#include "common/types.h"

using RingPart = std::span<const std::byte>;  // of a record's payload

struct RingRecord {
  RingPart payload;  // in the ring, until it is released: the other side may still change it
  u32 interface;     // whose record it is
  u32 flags;
  u32 tag;
};

enum RingFlag : u32 { kRingSilently = 1 << 0, kRingAtOnce = 1 << 2 };  // of a record, for the doorbell

// The ring as a record has left it.
struct RingWrite {
  u32 old_write, new_write, read;  // indices; `read` is from after the reader could see the record
  u32 size;                        // of the data
  u32 flags;

  bool was_empty() const { return old_write == read; }
  u32 used() const { return new_write >= read ? new_write - read : new_write + size - read; }
};

enum class RingAnswer : u8 {
  written,
  no_room,
  too_large,  // it finds no room even in the empty ring
  refused,    // too many or too long parts, nothing at all, or there is no ring
  broken,     // by the other side
};

// What depends on where the memory lies and on who shares it. Offsets are those in the ring's memory.
struct iop_ringbuffer_callbacks {
  void (*invalidate)(void* context, u32 offset, u32 size);  // before what the other side wrote is read
  void (*clean)(void* context, u32 offset, u32 size);       // after writing what the other side reads
  void (*notify)(void* context, const RingWrite& write) = nullptr;  // a record was written
  void (*barrier)(void* context) = nullptr;
  // The other side has broken the rule of this number. Who returns from it gets no record, or writes none.
  void (*abort)(void* context, const char* source, u32 line);
  void (*publish_read)(void* context, u32 index) = nullptr;  // where messages tell the indices
};

struct RingGeometry {
  u8 alignment = 64;  // of the indices: each in a cache line of its own, or 4 in memory that nobody caches
  u8 granule = 64;    // of the records
};

enum RingLayout : u32 { kTagLast = 6, kTagFirst = 7 };  // of the records' headers
enum RingTag : u32 { kHubTag = 0x2056'4542, kDisplayTag = 0x2050'4F49 };

// What both sides of a ring must know of each other.
struct RingFormat {
  RingLayout layout = kTagFirst;
  RingGeometry geometry = {};
  u32 tag = kHubTag;
  bool has_empty_records = false;  // which mean nothing; elsewhere they break the ring
};

struct iop_ringbuffer {
  std::byte* base = nullptr;
  const iop_ringbuffer_callbacks* callbacks = nullptr;
  void* context = nullptr;
  u32 read_index = 0, write_index = 0, data = 0;  // where they lie in the memory
  u32 room = 0;                                   // for data
  u32 local_read = 0;
  RingGeometry geometry;
  bool has_empty_records = false;

  // For rings whose indices travel in messages. The peer's index is set when it is told.
  bool has_told_indices = false;
  u32 told_read = 0, told_write = 0;
};

void iop_ringbuffer_init(iop_ringbuffer* ring, void* context, void* base, u32 length,
                         const iop_ringbuffer_callbacks* callbacks, bool initialize,
                         RingLayout layout = kTagFirst, RingGeometry geometry = {});

// The parts become one payload.
[[nodiscard]] RingAnswer iop_ringbuffer_write(iop_ringbuffer* ring, std::span<const RingPart> parts,
                                              u32 interface, u32 flags, u32 tag = kHubTag);

// The next record, if there is one. The other side gets the space of all that was read with the release.
[[nodiscard]] bool iop_ringbuffer_read(iop_ringbuffer* ring, RingRecord* record);
void iop_ringbuffer_release(iop_ringbuffer* ring);
// For a writer that drops old records: its next read begins where the other side has stopped reading.
void iop_ringbuffer_follow_reader(iop_ringbuffer* ring);

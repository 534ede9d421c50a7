// A ring of records in memory that two processors share: one writes, the other reads, and both can run this code.
// Neither side trusts the other: whatever the memory contains, no access goes outside it.
//
//   memory   u32 size of the data; u16 6; u16 RingLayout; u32 read index; u32 write index; data
//   record   four u32: tag, length of the payload, interface and flags, in the order of RingLayout; then the payload
//
// RingGeometry defines the alignment of both indices and of the data, and the unit to which records are padded. Indices
// are offsets in the data; the end of the data counts as 0. Equal indices mean an empty ring, so the writer must leave
// some space free.
//
// A record that does not fit between the write index and the end of the data begins at offset 0. In this case, the
// writer also puts the record's header at the write index, if there is space for a header. The length in this header
// shows the reader that it has to continue at 0.
//
// Records are written and read as a whole. A record of up to half the ring's size always fits into an empty ring.
#pragma once
#include <span>

#include "common/types.h"

using PayloadPart = std::span<const std::byte>;  // a part of a record's payload

struct RingRecord {
  // Points into the ring until the record is released. The other side may still change it.
  PayloadPart payload;
  u32 interface;  // the interface that the record belongs to
  u32 flags;
  u32 tag;
};

// Flags of a record for RingBufferDoorbell. kRingWithoutDoorbell: the reader need not be notified of this record.
// kRingDoorbellNow: the reader is notified immediately, even if there is normally one notification for several records.
enum RingFlag : u32 { kRingWithoutDoorbell = 1 << 0, kRingDoorbellNow = 1 << 2 };

// The state of the ring after a record was written.
struct RingWrite {
  u32 old_write, new_write, read;  // indices; `read` was loaded after the record became visible to the reader
  u32 size;                        // size of the ring's data area, in bytes
  u32 flags;

  bool was_empty() const { return old_write == read; }
  u32 used() const { return new_write >= read ? new_write - read : new_write + size - read; }
};

enum class RingStatus : u8 {
  written,
  no_space,
  too_large,         // does not even fit into the empty ring
  invalid_argument,  // too many or too long parts, an empty record, or no ring
  corrupted,         // the other side has corrupted the ring
};

// Operations that depend on the memory and on the processors that share it. Offsets count from the start of the ring's
// memory.
struct iop_ringbuffer_callbacks {
  void (*invalidate)(void* context, u32 offset, u32 size);  // called before reading data of the other side
  void (*clean)(void* context, u32 offset, u32 size);       // called after writing data for the other side
  void (*notify)(void* context, const RingWrite& write) = nullptr;  // called after a record was written
  void (*barrier)(void* context) = nullptr;
  // Called when the other side has violated a rule; `line` is the rule's number. If it returns, the read or write
  // fails.
  void (*abort)(void* context, const char* source, u32 line);
  // Only for rings whose indices are sent in messages.
  void (*publish_read)(void* context, u32 index) = nullptr;
};

struct RingGeometry {
  // Alignment of the indices: 64 puts each into its own cache line, 4 is for uncached memory.
  u8 alignment = 64;
  u8 granule = 64;  // record sizes are multiples of this
};

enum RingLayout : u32 { kHeaderEndsWithTag = 6, kHeaderBeginsWithTag = 7 };
enum RingTag : u32 { kHubTag = 0x2056'4542, kDisplayTag = 0x2050'4F49 };

// The properties that both sides of a ring must agree on.
struct RingFormat {
  RingLayout layout = kHeaderBeginsWithTag;
  RingGeometry geometry = {};
  u32 tag = kHubTag;
  bool has_empty_records = false;  // true: empty records are ignored; false: they count as corruption
};

struct iop_ringbuffer {
  std::byte* base = nullptr;
  const iop_ringbuffer_callbacks* callbacks = nullptr;
  void* context = nullptr;
  u32 read_index = 0, write_index = 0, data = 0;  // offsets in the memory
  u32 data_size = 0;                              // size of the data area, in bytes
  u32 local_read = 0;
  RingGeometry geometry;
  bool has_empty_records = false;

  // `has_message_indices` is set for rings whose indices are sent in messages. When a message with the other side's
  // index arrives, the index must be stored in `message_read` or `message_write`.
  bool has_message_indices = false;
  u32 message_read = 0, message_write = 0;
};

void iop_ringbuffer_init(iop_ringbuffer* ring, void* context, void* base, u32 length,
                         const iop_ringbuffer_callbacks* callbacks, bool initialize,
                         RingLayout layout = kHeaderBeginsWithTag, RingGeometry geometry = {});

// Writes one record whose payload consists of the parts.
[[nodiscard]] RingStatus iop_ringbuffer_write(iop_ringbuffer* ring, std::span<const PayloadPart> parts,
                                              u32 interface, u32 flags, u32 tag = kHubTag);

// Returns the next record, if there is one. iop_ringbuffer_release() returns the space of all records read so far to
// the other side.
[[nodiscard]] bool iop_ringbuffer_read(iop_ringbuffer* ring, RingRecord* record);
void iop_ringbuffer_release(iop_ringbuffer* ring);
// For a writer that discards the oldest records of a full ring by reading and releasing them itself. Called before each
// of these reads, so that the read begins at the oldest record that the reader has not released.
void iop_ringbuffer_discard_unread(iop_ringbuffer* ring);

// Buffers that the host lends on "BUF_H2T" and receives back on "BUF_T2H". Each consists of up to four planes. The
// image neuralfw has no pools for them, so it returns each buffer at once.
#pragma once
#include "common/types.h"

struct zqmInterProcBuffDescr {
  static constexpr u32 kMaxPlanes = 4;
  // Fields of `sizes`. kWrittenBackFlag: the firmware has changed the buffer and written its data cache back to memory.
  static constexpr u32 kSizeMask = 0x0FFF'FFFF, kWrittenBackFlag = 1 << 30;
  u64 addresses[kMaxPlanes];
  u32 sizes[kMaxPlanes];  // number of bytes used in each plane
  u32 planes;             // 0: there is no buffer
  u32 pool;
  u64 tag;  // for the host's own use
};
static_assert(sizeof(zqmInterProcBuffDescr) == 64);

struct BufferMessage {
  enum Kind : u64 { kReturned = 1, kExchanged = 2, kDelivered = 3 };
  static constexpr u32 kMaxBuffers = 8, kMaxPayload = 104;
  Kind kind;
  u64 count;
  zqmInterProcBuffDescr buffers[kMaxBuffers];
  u64 payload_length;
  u8 payload[kMaxPayload];
};
static_assert(sizeof(BufferMessage) == 640);

// Arguments of the firmware's messages, which contain the address of a BufferMessage. The argument is
// kReturnedBufferArgument for the kind kReturned, otherwise kDeliveredBuffersArgument. For kExchanged, it also contains
// the pin that was passed to GiveAccessToHost() (neural/framework/buffers/dynamic_manager.h).
constexpr u64 kReturnedBufferArgument = 0x3000'0000, kDeliveredBuffersArgument = 0x1000'0000;
// Flag in the argument of a message that lends buffers: the message contains the address of a BufferMessage. Without
// the flag, the message itself describes a single buffer: its argument is the pool, and its length field contains the
// buffer's tag.
constexpr u64 kBufferMessageFlag = 1 << 28;
constexpr u64 kLentBuffersAcceptedArgument = 0x8000'0000;

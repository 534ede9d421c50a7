// Messages in the pipes between tasks, and commands for objects that have a task of their own (CIOObject).
#pragma once
#include <cstring>
#include <type_traits>

#include "neural/framework/tasks/mailbox.h"

class CBuffer;  // defined in neural/framework/buffers/buffer.h
struct _ksq_thread;

struct zqmMsg {
  enum Kind : u8 { kData = 1, kBuffers = 2, kCommand = 4 };
  static constexpr u32 kPayloadSize = 160, kMaxBuffers = 19;

  Kind kind;
  u8 length;  // number of bytes used in the payload
  u16 sequence;
  alignas(8) u8 payload[kPayloadSize];

  template <typename Record>
  static zqmMsg data(const Record& record) {
    static_assert(std::is_trivially_copyable_v<Record> && sizeof(Record) <= kPayloadSize);
    zqmMsg message{kData, sizeof(Record), 0, {}};
    std::memcpy(message.payload, &record, sizeof record);
    return message;
  }
  // Returns a command that is handled in order with the other messages and is not acknowledged.
  template <typename Record>
  static zqmMsg command(u32 code, const Record& record) {
    struct Command {
      u64 code;
      Record record;
    };
    zqmMsg message = data(Command{code, record});
    message.kind = kCommand;
    return message;
  }

  // The payload of a message of kind kBuffers.
  struct Buffers {
    u64 count;
    CBuffer* references[kMaxBuffers];  // may contain null
  };
  Buffers& buffers() { return *reinterpret_cast<Buffers*>(payload); }
  const Buffers& buffers() const { return *reinterpret_cast<const Buffers*>(payload); }
};

// A command. Its receiver can write the answer into it.
struct sCIOObjectCmd : MailboxRecord {
  static constexpr u32 kPayloadSize = 152;

  sCIOObjectCmd() = default;
  explicit sCIOObjectCmd(s32 code) : code(static_cast<u32>(code)) {}
  template <typename Record>
  sCIOObjectCmd(s32 code, const Record& record) : code(static_cast<u32>(code)), length(sizeof record) {
    static_assert(std::is_trivially_copyable_v<Record> && sizeof record <= kPayloadSize);
    std::memcpy(payload, &record, sizeof record);
  }
  template <typename Record>
  Record& as() {
    return *reinterpret_cast<Record*>(payload);
  }

  u32 code = 0;
  u16 sequence = 0;
  u8 length = 0;  // number of bytes used in the payload
  // 0: this object belongs to the sender. Otherwise the object is a copy, which is made for senders with a time limit,
  // and this is the number of users of the copy.
  u8 references = 0;
  alignas(8) u8 payload[kPayloadSize];
};

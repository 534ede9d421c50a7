// Controls one of the two small processors of the display pipe: loads its program, starts it and communicates through a
// pair of mailboxes. The processor writes its messages to its data memory and sends their position through the mailbox.
#pragma once
#include "display/protocol/status.h"
#include "display/stream/register_stream.h"

namespace GXV {

class MailboxHal {
 public:
  constexpr MailboxHal(VelkoRegisterStream& stream, u32 registers) : stream_(stream), registers_(registers) {}

  enum Flag : u32 { kHasSpace = 1, kUnderflow = 2, kOverflow = 4, kEmpty = 8, kFull = 16 };
  u32 status() const;
  u32 read() const;
  void write(u32 message);
  void write_control(u32 value);
  static constexpr u32 capacity() { return 4; }

 private:
  VelkoRegisterStream& stream_;
  const u32 registers_;
};

class M3Hal_v1 {
 public:
  struct ProgramSegment {  // a part of a program
    const u32* words;      // null: zeros
    u32 count;
  };
  struct ProgramMemory {
    u32 offset, words;
    std::span<const ProgramSegment> program;
  };
  struct descriptor {
    const char* name;
    u32 registers;
    u32 version;
    ProgramMemory instructions, data;
  };

  M3Hal_v1(const descriptor& settings, VelkoRegisterStream& stream) : settings_(settings), stream_(stream) {}

  enum class State : u32 { stopped, held_in_reset, running };
  void set_state(State state, bool with_next_frame = false);  // otherwise changes the state immediately
  State get_state() const;
  void clear_mems();
  GXVStatus program_mems(bool checks_version);

  MailboxHal inbox0() const { return {stream_, settings_.registers + kInboxOffset}; }
  MailboxHal outbox0() const { return {stream_, settings_.registers + kOutboxOffset}; }
  void set_int_enable(u32 flags);  // `flags` are bits of MailboxHal::Flag
  u32 read_and_clear_interrupts();

  // The offset is relative to the display's registers, like all positions that the processor sends.
  u32 read_data(u32 offset) const;
  void write_data(u32 offset, u32 value) { stream_.writeWordDirect(offset, value); }

 private:
  static constexpr u32 kInboxOffset = 0x30, kOutboxOffset = 0x3C;

  u32 read_word(u32 offset) const;
  void write_word(u32 offset, u32 value) { write_data(settings_.registers + offset, value); }
  void load(const ProgramMemory& memory, char kind);
  void clear(u32 offset, u32 words);

  const descriptor& settings_;
  VelkoRegisterStream& stream_;
};

// The processor that starts the frames
struct APTM3Hal_v1 : M3Hal_v1 {
  explicit APTM3Hal_v1(VelkoRegisterStream& stream);
};
// The processor that analyses the picture for the pixel compensation
struct PCCM3Hal_v1 : M3Hal_v1 {
  explicit PCCM3Hal_v1(VelkoRegisterStream& stream);
};

}  // namespace GXV

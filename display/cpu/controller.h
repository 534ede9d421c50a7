// One of the display pipe's two small processors: it is loaded, runs, and speaks through a pair of mailboxes. What it has to
// say it writes into its data memory; a word in the mailbox tells where.
#pragma once
#include "display/protocol/status.h"
#include "display/stream/register_stream.h"

namespace GXV {

class M3Hal_v1 {
 public:
  struct Memory {
    u32 offset, words;
    u32 image_bytes;  // of its program
  };
  struct descriptor {
    const char* name;
    u32 registers;
    u32 version;
    Memory instructions, data;
  };
  static const descriptor kFrames, kPanel;  // "APT" runs the frames, "PCC" looks after the panel's colours

  M3Hal_v1(const descriptor& settings, VelkoRegisterStream& stream) : settings_(settings), stream_(stream) {}

  enum class State : u32 { stopped, held_in_reset, running };
  void set_state(State state);
  State get_state() const;
  void clear_mems();
  GXVStatus program_mems(bool checks_version);

  // Each mailbox has four places.
  enum MailboxFlag : u32 { kHasRoom = 1, kUnderflow = 2, kOverflow = 4, kEmpty = 8, kFull = 16 };
  enum Mailbox : u32 { inbox, outbox };
  u32 status(Mailbox mailbox) const;
  u32 read(Mailbox mailbox) const;
  void write(Mailbox mailbox, u32 message);
  void write_control(Mailbox mailbox, u32 value);

  void set_int_enable(u32 flags);  // MailboxFlag
  u32 take_interrupts();

  u32 read_data(u32 offset) const;  // in the display's registers, as all offsets of what it writes
  void write_data(u32 offset, u32 value) { stream_.write_direct(offset, {&value, 1}); }

 private:
  u32 read_word(u32 offset) const { return read_data(settings_.registers + offset); }
  void write_word(u32 offset, u32 value) { write_data(settings_.registers + offset, value); }
  void load(const Memory& memory, u32 bytes);

  const descriptor& settings_;
  VelkoRegisterStream& stream_;
};

}  // namespace GXV

#include "display/cpu/controller.h"

#include <algorithm>
#include <array>

#include "display/library/log.h"

namespace GXV {
namespace {

enum Register : u32 { kVersion = 0x00, kRunControl = 0x08, kInterruptEnable = 0x28, kInterruptStatus = 0x2C };
constexpr struct { u32 control, write, read; } kMailboxes[] = {{0x30, 0x34, 0x38}, {0x3C, 0x40, 0x44}};

union MailboxStatus {
  u32 word = 0;
  Bit32<0> has_room;
  Bit32<16> is_full;
  Bit32<17> is_empty;
  Bit32<18> overflow;
  Bit32<19> underflow;
};
union RunControl {
  u32 word = 0;
  Bit32<0> is_enabled;
  Bit32<1> is_held;
};

}  // namespace

constinit const M3Hal_v1::descriptor M3Hal_v1::kFrames{
    "APT", 0x1'0000, 0x307, {0, 0x2000, 0x2F3C}, {0x8000, 0x2000, 0x1418}};
constinit const M3Hal_v1::descriptor M3Hal_v1::kPanel{
    "PCC", 0xD'4000, 0x307, {0xC'4000, 0x2000, 0x1BA8}, {0xC'C000, 0x2000, 0x375C}};

u32 M3Hal_v1::read_data(u32 offset) const {
  u32 value = 0;
  stream_.read(offset, {&value, 1});
  return value;
}

void M3Hal_v1::set_state(State state) {
  constexpr u32 kWords[] = {2, 3, 1};
  write_word(kRunControl, kWords[static_cast<u32>(state)]);
}
M3Hal_v1::State M3Hal_v1::get_state() const {
  const RunControl control{read_word(kRunControl)};
  return !control.is_enabled ? State::stopped : control.is_held ? State::held_in_reset : State::running;
}

// Zeros, piece by piece.
void M3Hal_v1::load(const Memory& memory, u32 bytes) {
  static constexpr std::array<u32, 256> kZeros{};
  const u32 words = (bytes + 3) / 4;
  for (u32 done = 0; done < words; done += kZeros.size())
    stream_.write_direct(memory.offset + done * 4,
                         std::span(kZeros).first(std::min<std::size_t>(words - done, kZeros.size())));
}

void M3Hal_v1::clear_mems() {
  for (const Memory& memory : {settings_.instructions, settings_.data}) load(memory, memory.words * 4);
}

// Its programs are not part of this firmware yet: the memories are cleared as far as a program would fill them.
GXVStatus M3Hal_v1::program_mems(bool checks_version) {
  if (const u32 version = read_word(kVersion); checks_version && version != settings_.version) {
    log_error("%s: %s, mcpu version mismatch: wanted 0x%x, got 0x%x\n", __func__, settings_.name,
              settings_.version, version);
    return GXV_ERROR;
  }
  const auto load_image = [this](const Memory& memory, char kind) {
    log_error("GXV: load %s M3 %cMem : size 0x%x\n", settings_.name, kind, memory.image_bytes);
    load(memory, memory.image_bytes);
  };
  load_image(settings_.instructions, 'I');
  load_image(settings_.data, 'D');
  return GXV_OK;
}

u32 M3Hal_v1::status(Mailbox mailbox) const {
  const MailboxStatus status{read_word(kMailboxes[mailbox].control)};
  return status.has_room * kHasRoom | status.underflow * kUnderflow | status.overflow * kOverflow |
         status.is_empty * kEmpty | status.is_full * kFull;
}
u32 M3Hal_v1::read(Mailbox mailbox) const { return read_word(kMailboxes[mailbox].read); }
void M3Hal_v1::write(Mailbox mailbox, u32 message) { write_word(kMailboxes[mailbox].write, message); }
void M3Hal_v1::write_control(Mailbox mailbox, u32 value) {
  constexpr u32 kAlways = 0x2'0000;
  write_word(kMailboxes[mailbox].control, value | kAlways);
}

void M3Hal_v1::set_int_enable(u32 flags) { write_word(kInterruptEnable, flags); }
u32 M3Hal_v1::take_interrupts() {
  const u32 status = read_word(kInterruptStatus);
  if (status) write_word(kInterruptStatus, status);
  return status;
}

}  // namespace GXV

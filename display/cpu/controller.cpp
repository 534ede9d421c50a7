#include "display/cpu/controller.h"

#include <algorithm>
#include <array>

#include "display/library/log.h"

namespace GXV {
namespace {

enum Register : u32 { kVersion = 0x00, kRunControl = 0x08, kInterruptEnable = 0x28, kInterruptStatus = 0x2C };
enum MailboxRegister : u32 { kControl = 0, kWrite = 4, kRead = 8 };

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

// Placeholders of the right size, filled with zeros. The real programs have not been written yet.
constexpr M3Hal_v1::ProgramSegment kFrameProcessorInstructions{nullptr, 0xBCF},
    kFrameProcessorData{nullptr, 0x506}, kPanelProcessorInstructions{nullptr, 0x6EA},
    kPanelProcessorData{nullptr, 0xDD7};
constexpr M3Hal_v1::descriptor kFrameProcessor{"APT",
                                               0x1'0000,
                                               0x307,
                                               {0, 0x2000, {&kFrameProcessorInstructions, 1}},
                                               {0x8000, 0x2000, {&kFrameProcessorData, 1}}};
constexpr M3Hal_v1::descriptor kPanelProcessor{"PCC",
                                               0xD'4000,
                                               0x307,
                                               {0xC'4000, 0x2000, {&kPanelProcessorInstructions, 1}},
                                               {0xC'C000, 0x2000, {&kPanelProcessorData, 1}}};

}  // namespace

u32 MailboxHal::status() const {
  const MailboxStatus status{stream_.readWordAt(registers_ + kControl)};
  return status.has_room * kHasSpace | status.underflow * kUnderflow | status.overflow * kOverflow |
         status.is_empty * kEmpty | status.is_full * kFull;
}
u32 MailboxHal::read() const { return stream_.readWordAt(registers_ + kRead); }
void MailboxHal::write(u32 message) { stream_.writeWordDirect(registers_ + kWrite, message); }
void MailboxHal::write_control(u32 value) {
  constexpr u32 kAlways = 0x2'0000;
  stream_.writeWordDirect(registers_ + kControl, value | kAlways);
}

APTM3Hal_v1::APTM3Hal_v1(VelkoRegisterStream& stream) : M3Hal_v1(kFrameProcessor, stream) {}
PCCM3Hal_v1::PCCM3Hal_v1(VelkoRegisterStream& stream) : M3Hal_v1(kPanelProcessor, stream) {}

u32 M3Hal_v1::read_data(u32 offset) const { return stream_.readWordAt(offset); }
u32 M3Hal_v1::read_word(u32 offset) const {
  u32 value = 0;
  stream_.read(settings_.registers + offset, {&value, 1});
  return value;
}

void M3Hal_v1::set_state(State state, bool with_next_frame) {
  constexpr u32 kWords[] = {2, 3, 1};
  const u32 word = kWords[static_cast<u32>(state)];
  if (with_next_frame)
    stream_.writeWord(settings_.registers + kRunControl, word);
  else
    write_word(kRunControl, word);
}
M3Hal_v1::State M3Hal_v1::get_state() const {
  const RunControl control{read_word(kRunControl)};
  if (!control.is_enabled) return State::stopped;
  return control.is_held ? State::held_in_reset : State::running;
}

void M3Hal_v1::clear(u32 offset, u32 words) {
  static constexpr std::array<u32, 256> kZeros{};
  for (u32 done = 0; done < words; done += kZeros.size())
    stream_.writeDirect(offset + done * 4,
                        std::span(kZeros).first(std::min<std::size_t>(words - done, kZeros.size())));
}

void M3Hal_v1::clear_mems() {
  for (const ProgramMemory& memory : {settings_.instructions, settings_.data})
    clear(memory.offset, memory.words);
}

void M3Hal_v1::load(const ProgramMemory& memory, char kind) {
  u32 place = memory.offset;
  for (const auto& [words, count] : memory.program) {
    if (words)
      stream_.writeDirect(place, {words, count});
    else
      clear(place, count);
    place += count * 4;
  }
  log_error("GXV: load %s M3 %cMem : size 0x%x\n", settings_.name, kind, place - memory.offset);
}

GXVStatus M3Hal_v1::program_mems(bool checks_version) {
  if (const u32 version = read_word(kVersion); checks_version && version != settings_.version) {
    log_error("%s: %s, mcpu version mismatch: wanted 0x%x, got 0x%x\n", __func__, settings_.name,
              settings_.version, version);
    return GXV_ERROR;
  }
  load(settings_.instructions, 'I');
  load(settings_.data, 'D');
  return GXV_OK;
}

void M3Hal_v1::set_int_enable(u32 flags) { write_word(kInterruptEnable, flags); }
u32 M3Hal_v1::read_and_clear_interrupts() {
  const u32 status = read_data(settings_.registers + kInterruptStatus);
  if (status) write_word(kInterruptStatus, status);
  return status;
}

}  // namespace GXV

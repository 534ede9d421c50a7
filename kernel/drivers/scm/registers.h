// Registers of the sequencer, 32 bits each. Longer values are in two of them, and must be read as two words.
#pragma once
#include "kernel/core/interrupts.h"
#include "kernel/devices/window.h"

namespace sequencer {

union SequencerControl {
  static constexpr u64 offset = 0x00;
  u32 word = 0;
  Bit32<0> enabled;
  Bit32<4> stopped;
  Bit32<8> reset;
  Bit32<24> abort;
  Bit32<28> abort_2;
  Bit32<29> option;
};
union TriggerType {
  static constexpr u64 offset = 0x04;
  u32 word = 0;
};
union Halt {
  static constexpr u64 offset = 0x08;
  u32 word = 0;
  Bit32<0> requested;
  Field32<16, 31> channels;
};
union Configuration {
  static constexpr u64 offset = 0x0C;
  u32 word = 0;
};
union Error {  // in two words
  static constexpr u64 offset = 0x10;
  u64 word = 0;
  Bit64<0> unanswered;
  Bit64<1> second_kind;
  Field64<2, 63> detail;
};
template <u64 at>
union Events {  // two bits for each channel, of which only the lower one is used
  static constexpr u64 offset = at;
  u32 word = 0;
};
using ThresholdEvents = Events<0x1C>;
using DoneEvents = Events<0x20>;
union ActiveChannel {
  static constexpr u64 offset = 0x30;
  u32 word = 0;
  Field32<0, 3> channel;
  Bit32<31> valid;
};

// Returns the displacement of a channel's registers, which are defined below.
constexpr u64 at(u32 channel) { return 0x80 * u64{channel}; }
union Control {
  static constexpr u64 offset = 0x100;
  u32 word = 0;
  Bit32<0> enabled;
  Bit32<1> ready;
  Bit32<2> triggered;
  Bit32<4> run;
  Bit32<6> threshold_interrupt;
  Bit32<8> done_interrupt;
  Bit32<10> idle;
  Bit32<11> full;
  Field32<16, 31> threshold;  // number of result entries that causes the interrupt, up to 255
};
using TriggerLines = WordRegister<0x104>;
union TriggerTimes {
  static constexpr u64 offset = 0x108;
  u32 word = 0;
  Field32<0, 15> first;
  Field32<16, 31> second;
};
union Mode {
  static constexpr u64 offset = 0x10C;
  u32 word = 0;
  Bit32<0> timestamps;
  Bit32<3> trigger_option;
  Bit32<5> set;
  Field32<24, 27> link_channel;
  Bit32<28> has_second_parameter;
  Bit32<30> link_option;
  Bit32<31> linked;
};
union ChannelParameter {
  static constexpr u64 offset = 0x110;
  u32 word = 0;
  Field32<0, 15> value;
  Field32<16, 27> link_count;
  Bit32<29> single;
};
union ChannelOptions {
  static constexpr u64 offset = 0x114;
  u32 word = 0;
  Field32<0, 8> value;
  Bit32<30> flag_b;
  Bit32<31> flag_a;
};
using ErrorTime = WordRegister<0x118>;  // in two words
union AuxiliaryControl {
  static constexpr u64 offset = 0x120;
  u32 word = 0;
  Field32<0, 29> value;
  Bit32<31> valid;
};
using SerialSettings = WordRegister<0x124>;  // 64-bit address of the channel's scm_serial_block, in two words
using ProgramAddress = WordRegister<0x12C>;
union ProgramLength {
  static constexpr u64 offset = 0x134;
  u32 word = 0;
  Field32<0, 19> words;
  Bit32<20> continues;
};
using ProgramStart = WordRegister<0x138>;
using RingAddress = WordRegister<0x140>;
union RingLoadRequest {
  static constexpr u64 offset = 0x148;
  u32 word = 0;
  Field32<0, 19> unit_words;
  Bit32<20> load;
};
using RingPosition = WordRegister<0x14C>;
using RingConsumer = WordRegister<0x154>;
using RingCapacity = WordRegister<0x15C>;
using SecondChannelParameter = WordRegister<0x160>;

template <typename First>
void write_address(Registers registers, u32 channel, u64 address) {
  write_release(registers, First{static_cast<u32>(address)}, at(channel));
  write(registers, First{static_cast<u32>(address >> 32)}, at(channel) + 4);
}
template <typename First>
u64 read_two_words(Registers registers, u64 displacement = 0) {
  const u64 low = read<WordRegister<First::offset>>(registers, displacement).word;
  const u64 high = read<WordRegister<First::offset>>(registers, displacement + 4).word;
  return high << 32 | low;
}
inline Error read_error(Registers registers) { return {read_two_words<Error>(registers)}; }

// Changes a channel's control word with interrupts masked, since the channel's handlers change it as well. `run` and
// `idle` are written as 0 unless `change` sets them, since writing back a 1 that was read from `run` would start
// another run.
template <typename Change>
void change_control_register(Registers registers, u32 channel, Change change) {
  const UnmeasuredInterruptGuard off;
  Control control = read<Control>(registers, at(channel));
  control.run = control.idle = 0;
  change(control);
  write_release(registers, control, at(channel));
}

}  // namespace sequencer

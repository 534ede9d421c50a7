// Messages between the firmware and the second sensing coprocessor, to which the kelsund chip is connected.
#pragma once
#include "common/fields.h"
#include "sense/front_ends/command_words.h"

enum KelsundMessage : u8 {
  kKelsundBufferSize = 1,          // u16, in 32-bit words
  kKelsundEnableCommandLists = 2,  // u16: whether lists of commands are forwarded
  kKelsundCommandList = 3,         // a list of commands, or the chip's answer to it
  kKelsundFrameFetchCommands = 4,  // u16: number of 32-bit words, followed by the commands that fetch a frame
  kKelsundEnableStream = 5,        // u16: whether frames are fetched
  kKelsundFrameFetched = 128,
};

constexpr u32 kKelsundSamplesPerFrame = 16;
constexpr u32 kKelsundFrameWordPairCount = 36;  // length of a frame, in units of two 16-bit words
constexpr u32 kKelsundMaxCommandWordPairCount = 139;

#pragma pack(push, 1)
// The chip's answer to the commands that fetch a frame.
struct KelsundFrame {
  u64 time;  // in ticks
  u16 reserved;
  u16 status;
  u64 samples[kKelsundSamplesPerFrame];
  u16 rest[4], checksums[2];
  u8 is_held;  // whether the crown was held when the frame arrived
  u8 unused;

  std::span<const u16> words() const { return {&reserved, 2 * kKelsundFrameWordPairCount}; }
};
#pragma pack(pop)
static_assert(sizeof(KelsundFrame) == 154);

union KelsundStatus {
  u32 word = 0;
  Bit32<0> is_ready;
  Bit32<9> bit9;
  Bit32<10> error10;
  Bit32<11> error11;
  Bit32<12> error12;
  Bit32<13> has_stopped;
  Bit32<14> can_be_set_up;
  Bit32<15> error15;
};
union KelsundSample {
  u64 word = 0;
  Field64<32, 47> level;  // signed
  Bit64<56> detail_bit1;
  Bit64<57> is_out_of_range;  // set by the firmware
  Bit64<58> detail_bit5;
  Bit64<59> bit59;
  Bit64<63> is_valid;
};
constexpr u64 kKelsundSampleMarks = 1 << 15 | 1 << 8;  // the chip marks a sample by setting both bits

// The frames of the auxiliary optical front end, and the records that are made of them.
#pragma once
#include <array>

#include "common/fields.h"
#include "sense/front_ends/command_words.h"

enum AuxRunMode : u32 { kAuxStopped = 0, kAuxSingleMeasurement = 2, kAuxStreaming = 3 };

constexpr u32 kAuxFrameWordPairCount = 65;  // length of a frame, in pairs of 16-bit words
constexpr u32 kAuxSampleCount = 16;

// Indices of words in a received frame.
constexpr u32 kAuxFrameStatusIndex = 2, kAuxFrameSamplesIndex = 6, kAuxFrameSingleSampleIndex = 118;

// The commands that fetch a frame. They read and clear the status, then read the samples, and finally the single
// sample: an additional measurement, which has its own command.
constexpr std::array<u16, 2 * kAuxFrameWordPairCount> kAuxFrameFetchCommands = [] {
  std::array<u16, 2 * kAuxFrameWordPairCount> words{};
  words[0] = select_page_command(0);
  words[1] = chip_command(kReadRegisters, 0x00, 2);
  words[2] = chip_command(kWriteRegisters, 0x00, 2);
  words[3] = words[4] = 0xFFFF;
  words[5] = chip_command(kStreamFromPort, 0xF0);
  words[117] = chip_command(kStreamFromPort, 0xF1);
  words[124] = kEndOfCommands;
  return words;
}();

union AuxStatus {
  u32 word = 0;
  Bit32<0> started;
  Bit32<1> error1;
  Bit32<2> error2;
  Bit32<3> can_start;
  Bit32<4> error4;
  Bit32<5> error5;
  Bit32<6> error6;
  Bit32<7> warning7;
  Bit32<8> warning8;
  Bit32<9> warning9;
  Bit32<12> is_single;
  Bit32<14> is_streaming;
  Bit32<15> begins_stream;
};

// The tag of a sample, 48 bits wide.
union AuxTag {
  u64 word = 0;
  Field64<0, 7> e_high;
  Field64<8, 17> a;
  Field64<18, 27> b;
  Bit64<36> detail_bit2;
  Bit64<37> detail_bit1;
  Bit64<38> detail_bit6;
  Bit64<39> bit39;
  Bit64<40> is_in_windows;
  Bit64<41> is_last;  // the last sample before the stream stops
  Bit64<43> is_valid;
};

#pragma pack(push, 1)
struct AuxSample {
  u64 value;
  u32 tag;
  u16 tag_high;

  AuxTag full_tag() const { return {u64{tag_high} << 32 | tag}; }
  void set_tag(AuxTag whole) {
    tag = static_cast<u32>(whole.word);
    tag_high = static_cast<u16>(whole.word >> 32);
  }
};
static_assert(sizeof(AuxSample) == 14);

// The tag of the single sample, a measurement that follows the samples of a frame.
union AuxSingleSampleTag {
  u32 word = 0;
  Field32<0, 3> b_high;
  Bit32<12> detail_bit2;
  Bit32<13> detail_bit1;
  Bit32<14> detail_bit6;
  Bit32<21> is_last;
  Bit32<23> is_valid;
};
struct AuxSingleSample {
  u64 value;
  u32 tag;
};

constexpr u8 kAuxRawFrameReportId = 0x34;
struct AuxRawFrame {
  u8 report = kAuxRawFrameReportId;
  u16 sequence;
  u64 time;
  u8 tag;
  u32 status;
  AuxSample samples[kAuxSampleCount];
  AuxSingleSample single_sample;
};
static_assert(sizeof(AuxRawFrame) == 252);

enum KelsundRecordFlag : u32 {
  kKelsundRestarted = 1 << 0,
  kKelsundTimeSyncLost = 1 << 4,  // the frame's time may be wrong; see AuxClient::is_time_sync_lost()
  kKelsundHasSingleSample = 1 << 5,
};
enum KelsundSampleFlag : u32 {
  kSampleFromAuxFrontEnd = 1 << 0,
  kSampleInFirstWindow = 1 << 1,
  kSampleInSecondWindow = 1 << 2,
  // This flag and the next one show the source that the host has selected.
  kSampleFirstSourceSelected = 1 << 3,
  kSampleSecondSourceSelected = 1 << 4,
  kSampleStepsEnabled = 1 << 5,
};
struct kelsund_record {
  struct Sample {
    u64 time;
    u32 flags;
    AuxSample measured;
  };
  struct SingleSample {
    u64 time;
    u32 flags;
    AuxSingleSample measured;
  };

  u8 report = 0x35;
  u64 time;
  u32 flags;
  u32 count;
  u32 first_scale, second_scale;
  u8 range, zero;
  u8 filter, shift;  // the chip's filter settings for the selected rate; see AuxSampleRateSettings
  u8 value3, value6;
  Sample samples[kAuxSampleCount];
  SingleSample single_sample;
};
static_assert(sizeof(kelsund_record) == 471);
#pragma pack(pop)

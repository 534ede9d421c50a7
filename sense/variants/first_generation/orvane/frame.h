// The frames of the primary optical front end: as received, and as passed to its clients.
#pragma once
#include "common/fields.h"

#pragma pack(push, 4)
struct OrvaneSample {
  u64 value;
  u32 tag;  // OrvaneTag
};
#pragma pack(pop)
static_assert(sizeof(OrvaneSample) == 12);
constexpr u32 kOrvaneSampleCount = 36;

union OrvaneTag {
  u32 word = 0;
  Bit32<8> error8;
  Bit32<9> error9;
  Field32<10, 14> position;  // position in the sequence of patterns
  Bit32<20> configured;      // set in the first sample after the chip has applied new settings
  Field32<22, 23> sub;       // number of the sub-measurement within the slot
  Field32<24, 27> entry;     // index within the pattern
  Bit32<28> error28;
  Bit32<29> error29;
  Bit32<30> saturated;
  Bit32<31> valid;

  bool is_error_free() const { return !(word & 0x7000'0300); }  // neither saturated nor with an error
};

// Number of units in a ChipFrame. In each unit, two words are sent to the chip and two are received.
constexpr u32 kOrvaneFrameWordPairCount = 116;

// Indices of words in a received frame.
constexpr u32 kFrameCounterIndex = 2, kFrameSamplesIndex = 3, kFrameStatusIndex = 219,
              kFrameMonitorsIndex = 224;
enum OrvaneStatus : u16 { kOrvaneStarted = 1 };

#pragma pack(push, 1)
constexpr u8 kRawFrameReportId = 0x32;
struct OrvaneRawFrame {
  u8 report = kRawFrameReportId;
  u16 counter;
  u64 time;  // the chip's time when it measured the frame
  u8 zero = 0;
  u16 status[2];
  OrvaneSample samples[kOrvaneSampleCount];
  u8 zeros[768 - sizeof samples] = {};
  u16 monitors[3];
};
static_assert(sizeof(OrvaneRawFrame) == 790);

// A sample with the settings that it was measured with.
struct OrvaneSampleWithSettings {
  u8 type;
  u8 kind;  // a LightClass
  u8 current, gain, flag, modulation_frequency, slot, photodiodes, mode;
  u64 value;
  u32 tag;
};
static_assert(sizeof(OrvaneSampleWithSettings) == 21);

enum OrvaneFrameFlags : u32 {
  kOrvaneRestarted = 1,
  kOrvaneConfigured = 2,       // this is the first frame of a new configuration
  kOrvaneSettingsPending = 4,  // the settings written last are not in force yet
};
constexpr u8 kFrameRecordReportId = 0x34;
struct OrvaneFrame {
  u8 report = kFrameRecordReportId;
  u64 time;
  u32 flags;
  u16 reserved = 0;
  u16 period;
  u8 slots;
  u16 temperature;
  u16 monitor;
  u8 pattern;
  OrvaneSampleWithSettings samples[64];
};
static_assert(sizeof(OrvaneFrame) == 1367);
#pragma pack(pop)

// Registers of one byte that the compasses HSCDTD602A and TLD3170TE00 have in common, and the format of their FIFOs.
#pragma once
#include <array>

#include "common/fields.h"

namespace compass {

enum Register : u32 {
  kSecondDeviceId = 0x00,
  kDeviceId = 0x01,
  kRevision = 0x02,
  kCoilControl = 0x11,
  kTestControl = 0x12,
  kUnknownSetting14 = 0x14,
  kUnknownSetting15 = 0x15,
  kFifoControl = 0x16,
  kControl = 0x17,
  kFifoStatus = 0x25,  // two bytes, followed by the frames
  kFifo = 0x27,
  kCoilSelfTestResult = 0x30,
  kCoilSettings = 0x33,     // settings of three coils
  kCrossAxisMatrix = 0x6F,  // six bytes
};

union Control {
  u8 word = 0;
  Field<u8, 0, 1> rate;
  Field<u8, 2, 3> mode;
  Field<u8, 4, 4> tests_coils;
};
constexpr u8 kPreservedBits = 0x20;  // bits of the control register that must not change
enum Mode : u8 { kOff = 0, kBatchMode = 1, kSingleSampleMode = 2 };

constexpr u8 kFifoOnBit = 0x40, kFifoResetBit = 0x80;
constexpr u32 kWatermarkMask = 0x3F;
constexpr u8 kEmptyFifoMarker = 0x7F;  // value of the first byte if there is no frame

struct Frame {
  u8 marker;
  u8 status;
  u16 unexamined;
  u16 ones, pattern;  // constant values for the frame check
  s16 temperature;
  std::array<s16, 3> field;
};
static_assert(sizeof(Frame) == 16);
constexpr u16 kFrameCheckOnes = 0xFFFF, kFrameCheckPattern = 0xAAAA;

union FrameStatus {
  u8 word = 0;
  Field<u8, 0, 0> has_temperature;
  Field<u8, 1, 1> has_field;
  Field<u8, 4, 5> rate;
};

}  // namespace compass

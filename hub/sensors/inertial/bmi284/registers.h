// 16-bit registers of the BMI284 and the BMI286.
#pragma once
#include <array>

#include "common/fields.h"

namespace bmi284 {

enum Register : u32 {
  kManufacturer = 0x00,
  kDeviceId = 0x02,
  kTrimChecksum = 0x04,
  kVariant = 0x06,
  kRestart = 0x12,
  kSelfTest = 0x14,
  kWatermark = 0x1C,
  kPower = 0x1E,
  kAccelerometer = 0x20,
  kGyroscope = 0x22,
  kDecimation = 0x24,
  kLatestSampleData = 0x40,  // the last sample: temperature and the accelerometer's axes
  kUnknownSetting50 = 0x50,
  kDataInterrupt = 0x52,
  kFifo = 0x5A,
  kTrimAddress = 0x188,
  kTrimData = 0x18A,
  kTrimStrobe = 0x18C,
  kTrimReady = 0x18E,
  kTrimAccess = 0x192,
  kUnlock = 0x1FC,
  kPage = 0x1FE,
};
constexpr u16 kManufacturerId = 0xE4, kBmi284ChipId = 0x10, kBmi286Variant = 8;

union SelfTest {
  u16 word = 0;
  Field<u16, 0, 2> test;
  Field<u16, 8, 8> done;
  Field<u16, 12, 12> passed;
};
enum Test : u16 { kNoTest = 0, kGyroscopeTest = 1, kPositiveDeflection = 2, kNegativeDeflection = 6 };

// These keys unlock the factory data and the hidden pages, if they are written in this order.
constexpr u16 kUnlockKeys[] = {0x5A17, 0xC3E8, 0x19B4, 0x7D62}, kPatchKeys[] = {0x5A17, 0x2E9D};
constexpr u16 kTrimPage = 0xC001, kTrimPreparationPage = 0xC000, kPatchPage = 0x8001,
              kPatchPreparationPage = 0x8000;
constexpr u32 kTrimWordCount = 71;
constexpr u32 trim_address(u32 word) { return word < 25 ? word : word + 9; }

}  // namespace bmi284

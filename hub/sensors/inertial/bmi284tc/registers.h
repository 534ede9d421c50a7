// 16-bit registers of the BMI284TC. Many registers are hidden on a page that has to be unlocked with keys; while the
// page is unlocked, a read has to fetch two words, of which only the second contains the register.
#pragma once
#include <array>

#include "common/types.h"

namespace bmi284tc {

enum Register : u32 {
  kManufacturer = 0x00,
  kDeviceId = 0x02,
  kTrimChecksum = 0x04,
  kRestart = 0x12,
  kUnknownSetting16 = 0x16,
  kWatermark = 0x1C,
  kPower = 0x1E,
  kAccelerometer = 0x20,
  kGyroscope = 0x22,
  kDecimation = 0x24,
  kSiliconVersion = 0x9A,
  kUnknownSetting118 = 0x118,
  kUnknownSetting11A = 0x11A,
  kPowerOnResetPending = 0x142,
  kFifo = 0x1C6,
  kSerialNumberWord = 0x480,
  kSerialNumberData = 0x482,
  kSerialNumberAccess = 0x484,
  kSerialNumberStrobe = 0x486,
  kSerialNumberMode = 0x488,
  kUnlock = 0x7FC,
  kPage = 0x7FE,
};
constexpr u32 kRegisterNumberMask = 0x7FE;  // mask of the register numbers, which are all even
constexpr u16 kManufacturerId = 0xFF, kBmi284tcChipId = 8, kChipOptionBit = 4;

constexpr u16 kUnlockKeys[] = {0x3B91, 0xA05E, 0x4C27, 0xD8F3};
constexpr u16 kPageUnlockedValue = 0xC001, kPageLockedValue = 0xC000;

// The factory data is in consecutive registers, whose numbers are all even.
constexpr u32 kTrimWordCount = 63, kIncompleteTrimWordIndex = 21;
constexpr u32 trim_register(u32 word) { return 0x300 + 2 * word; }
// The factory word with the index kIncompleteTrimWordIndex lacks some bits, which are in the registers
// kUnknownSetting16 and kRestart. Returns these bits.
constexpr u16 missing_trim_bits(u16 setting16, u16 restart) {
  return static_cast<u16>((setting16 & 0x1F) | (restart & 0x10));
}

}  // namespace bmi284tc

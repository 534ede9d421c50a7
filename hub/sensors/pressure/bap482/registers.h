// 8-bit registers of the BAP482.
#pragma once
#include "common/fields.h"

namespace bap482 {

enum Register : u32 {
  kDeviceId = 0x00,
  kVariant = 0x01,
  kRevision = 0x02,
  kSettings = 0x13,
  kInterruptPin = 0x14,
  kInterruptSource = 0x15,
  kFifoControl = 0x16,
  kRate = 0x17,
  kMeasurement = 0x18,
  kHeaterResistors = 0x1A,
  kHeater = 0x1B,
  kHeaterTrim = 0x1C,
  kFifo = 0x29,
};
constexpr u8 kBap482ChipId = 0xE4, kVariantId = 0x30;

// Values of kInterruptPin, which select the pin's level while the chip signals no interrupt.
constexpr u8 kIdlePinHigh = 4, kIdlePinLow = 5;
constexpr u8 kDataReadyBit = 4;  // an interrupt source: the chip has new data
constexpr u8 kRunningBit = 1;    // a bit of the measurement register; stays set until the chip has stopped
constexpr u8 kFifoOnBit = 0x40;

union Heater {
  u8 word = 0;
  Field<u8, 0, 0> enabled;
  Field<u8, 1, 3> b;
  Field<u8, 4, 6> a;
};

constexpr u32 kSampleSize = 6;  // temperature and pressure with three bytes each

}  // namespace bap482

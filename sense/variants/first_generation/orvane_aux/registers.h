// The registers of the auxiliary optical front end.
#pragma once
#include <array>

#include "sense/front_ends/front_end_registers.h"

constexpr u16 kAuxCoefficientPort = 0xF2;

// Each field consists of a page, an address, the first bit and the width.
constexpr RegisterField kAuxRunMode{0, 0x10, 0, 2}, kAuxRunBit{0, 0x10, 2, 1},
    kAuxSamplePeriod{0, 0x12, 0, 16}, kAuxRange{0, 0x13, 0, 3}, kAuxInput{0, 0x1B, 0, 2},
    kAuxStepValue{0, 0x1C, 0, 5}, kAuxStepMode{0, 0x1D, 0, 3}, kAuxStepsDisabled{0, 0x1D, 0, 1},
    kAuxReference{0, 0x27, 0, 2}, kAuxRegister28Bit8{0, 0x28, 8, 1}, kAuxRegister2BBit0{0, 0x2B, 0, 1};

// The chip makes two measurements, whose registers are neighbours and have the same fields.
struct AuxMeasurement {
  RegisterField selection, value3, value6, filter, shift;
};
constexpr AuxMeasurement aux_measurement(u8 index) {
  const u8 first = static_cast<u8>(0x1F + index), second = static_cast<u8>(0x21 + index);
  return {{0, first, 1, 2}, {0, first, 3, 3}, {0, first, 6, 4}, {0, first, 10, 4}, {0, second, 1, 3}};
}
constexpr AuxMeasurement kFirstAuxMeasurement = aux_measurement(0),
                         kSecondAuxMeasurement = aux_measurement(1);

extern const std::array<FrontEndRegister, 19> kAuxRegisters;

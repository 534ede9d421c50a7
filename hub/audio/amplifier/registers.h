// Registers of the amplifier CS35L92. Their addresses are multiples of 4. The addresses from kMemory on belong to the
// chip's memory, which is accessed like registers.
#pragma once
#include "hub/audio/amplifier/peripheral_bus.h"

namespace amplifier {
constexpr char kName[] = "CS35L92";  // for the log

enum Register : u32 {
  kDeviceId = 0x0000,
  kRevision = 0x0004,
  kGlobalEnable = 0x0400,
  kPowerSupply = 0x0428,
  kPowerUpSequenceStatus = 0x0430,
  kClockDetection = 0x0804,
  kInterruptStatus = 0x1014,
  kInterruptMask = 0x1094,
  kPinInputs = 0x1400,
  kPinOutputs = 0x1440,
  kTemperatureWarning = 0x1C00,
  kBoostBypass = 0x2000,
  kBoostVoltage = 0x2400,
  kBoostContinuous = 0x2408,
  kBoostDiscontinuousMode = 0x240C,
  kBoostIdle = 0x2410,
  kBoostIntegralGain = 0x2418,
  kBoostProportionalGain = 0x241C,
  kBoostErrorFilter = 0x2440,
  kBrownOut = 0x2800,  // first of nine registers
  kBrownOutSoftStart = 0x2808,
  kChannelEnable = 0x4400,
  kHallSensor = 0x780C,
  kProtectionThreshold = 0x8464,  // brown-out protection of the first channel
  kProtectionAttenuation = 0x8468,
  kProtectionOptions = 0x8480,
  kPowerUpSequence = 0xC004,
  kMemory = 0x1000'0000,
};

struct Setting {
  u32 number, value;
};

// Returns the first of the buses through which the amplifier is accessed (peripheral_bus.h). This bus must be
// initialized before any other function here is called.
PeripheralBus& bus();

// These functions wait until the transfer on the bus has ended.
IoStatus _writeMultipleRegisters(u32 first, std::span<u32> values);
IoStatus _readMultipleRegisters(u32 first, std::span<u32> values);  // at most sixteen

// These functions repeat a failed access several times.
IoStatus read(u32 number, u32& value);
IoStatus write(u32 number, u32 value);
IoStatus write(std::span<const Setting> settings);  // stops at the first failure
IoStatus change(u32 number, u32 mask, u32 value);   // changes only the bits of the mask

// The chip has eight pins, numbered from 1.
IoStatus enable_pin_input(u32 pin, bool on);
IoStatus drive_pin_low(u32 pin);
}  // namespace amplifier

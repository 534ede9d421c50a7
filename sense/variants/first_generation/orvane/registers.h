// The registers of the primary optical front end: a sequence of up to 32 positions, each with one of 8 patterns, which
// are lists of up to 16 measurement slots.
#pragma once
#include <array>

#include "sense/front_ends/front_end_registers.h"

constexpr u32 kOrvaneLedCount = 8, kNoOrvaneLed = 15;  // values of orvane_slot_type()
constexpr u32 kOrvaneSequencePositionCount = 32, kOrvanePatternCount = 8, kOrvaneSlotCount = 16,
              kOrvaneEntriesPerPattern = 16, kOrvaneSubMeasurementCount = 4;

// Each field consists of a page, an address, the first bit and the width. A further number is the distance between the
// registers of two slots or patterns.
constexpr RegisterField kOrvaneRunBit{0, 0x10, 0, 1}, kOrvaneSequenceLength{0, 0x11, 0, 5},
    kOrvanePeriod{0, 0x12, 0, 16}, kOrvaneSampleMode{0, 0x19, 3, 2},
    kOrvaneSaturationMonitoring{0, 0x24, 0, 1}, kOrvaneLockOut{0, 0x2A, 5, 1};
constexpr RegisterField kOrvanePatternLength{0, 0x58, 0, 4, 8}, kOrvanePatternFlag{0, 0x58, 4, 1, 8};
constexpr RegisterField orvane_pattern_at_position(u32 position) {
  return {0, static_cast<u8>(0x50 + position / 4), static_cast<u8>(4 * (position % 4)), 3};
}
constexpr RegisterField orvane_pattern_slot(u32 entry) {
  return {0, static_cast<u8>(0xA0 + entry / 4), static_cast<u8>(4 * (entry % 4)), 4, 4};
}
constexpr RegisterField orvane_pattern_enable(u32 entry) { return {0, 0x5F, static_cast<u8>(entry), 1, 8}; }

constexpr RegisterField kOrvaneSlotMode{1, 0, 0, 4, 12}, kOrvaneSlotBit{1, 2, 0, 1, 12},
    kOrvaneUnknownSlotBits10{1, 2, 10, 2, 12}, kOrvaneSlotModulationFrequency{1, 3, 5, 5, 12};
constexpr RegisterField orvane_slot_flag(u32 index) { return {1, 0, static_cast<u8>(4 + index), 1, 12}; }
constexpr RegisterField orvane_slot_byte(u32 index) { return {1, 1, static_cast<u8>(8 * index), 8, 12}; }
constexpr RegisterField orvane_slot_type(u32 index) { return {1, 7, static_cast<u8>(4 * index), 4, 12}; }
// Fields that each of a slot's four sub-measurements has.
constexpr RegisterField orvane_slot_gain(u32 sub_measurement) {
  return {1, static_cast<u8>(4 + sub_measurement / 2), static_cast<u8>(8 * (sub_measurement % 2)), 3, 12};
}
constexpr RegisterField orvane_slot_photodiodes(u32 sub_measurement) {
  return {1, static_cast<u8>(4 + sub_measurement / 2), static_cast<u8>(8 * (sub_measurement % 2) + 4), 4, 12};
}

extern const std::array<FrontEndRegister, 285> kOrvaneRegisters;

// Returns one bit for each photodiode, 0x81 if the code stands for no photodiode, or 0 if the code is invalid.
u8 orvane_photodiodes(u32 sub_measurement, u32 code);

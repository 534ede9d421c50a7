// A set-up of the front end that the host defines. It consists of slots with their lights and photodiodes, of patterns,
// which are lists of slots to measure, and of the order in which the patterns are measured. The host edits the set-up
// in the state kQuollaBeingEdited; leaving this state checks it.
//
// The LEDs stay off until the host also defines their currents and gains (request 0xB0 to the optical device) and
// assigns these to the samples (0xB1).
#pragma once
#include "sense/platform/comm_status.h"
#include "sense/variants/first_generation/optical/scan_patterns.h"

enum QuollaState : u32 { kQuollaIdle, kQuollaBeingEdited, kQuollaMeasuring, kQuollaStateCount = 4 };
extern u8 quolla_state;
CommStatus te_quolla_state_set(u32 state);  // fails if the set-up refers to missing slots or patterns

#pragma pack(push, 1)
struct QuollaSlot {
  struct Photodiode {
    u16 code;  // identifies this photodiode's samples in frames; see sample_code()
    u8 light = 15, is_monitored = 0, zero = 0;
    u8 index = 4;  // own index in QuollaSlot::photodiode; 4: this entry is not used
    // The chosen photodiodes as a bit mask, and the host's code for them. The initial values mean that none are chosen.
    u8 mask = 0x81, choice = 15;
  };
  u8 slot;
  u8 photodiodes;  // one bit for each photodiode that is used
  Photodiode photodiode[4];
};
struct QuollaPatternEntry {
  u16 measurement;
  u8 photodiodes;
};
#pragma pack(pop)
static_assert(sizeof(QuollaSlot) == 34 && sizeof(QuollaPatternEntry) == 3);

constexpr u32 kMaxQuollaSlots = 16, kMaxQuollaPatterns = 8, kMaxQuollaPatternEntries = 9,
              kMaxQuollaSequenceLength = 32;
constexpr u32 kFirstQuollaMeasurementIndex = kMeasurementCount;

struct QuollaPattern {
  u8 count;
  QuollaPatternEntry items[kMaxQuollaPatternEntries];
  u8 values[kMaxQuollaPatternEntries];
};
struct QuollaSetup {
  u16 rate;  // frames per second
  u8 length, sequence[kMaxQuollaSequenceLength];
  u8 pattern_count;
  QuollaPattern patterns[kMaxQuollaPatterns];
  u8 slot_count;
  QuollaSlot slots[kMaxQuollaSlots];
};
extern QuollaSetup quolla_setup;

void te_quolla_get_optical_measurement(void* out, u32 measurement);

// The configuration that the front end measures with, even if the host edits the set-up meanwhile.
const OpticalConfiguration& quolla_configuration();
const OpticalMeasurement& quolla_measurement(u32 measurement);
u8 quolla_sub_measurement_mask(u32 measurement);

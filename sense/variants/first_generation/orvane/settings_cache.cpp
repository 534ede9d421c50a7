#include "sense/variants/first_generation/orvane/settings_cache.h"

#include "sense/variants/first_generation/orvane/settings.h"

void OrvaneSettings::refresh() {
  const ChipRegisters& registers = orvane_pri_registers;
  const auto get = [&](const ChipField& field, u32 block = 0) {
    return static_cast<u8>(registers.get(field, block));
  };
  for (u32 i = 0; i < kOrvanePositions; ++i) pattern_of[i] = get(orvane_position(i));
  for (u32 i = 0; i < kOrvanePatterns; ++i) {
    patterns[i].length = static_cast<u8>(get(kOrvanePatternLength, i) + 1);
    for (u32 entry = 0; entry < kOrvaneEntries; ++entry)
      patterns[i].slots[entry] = get(orvane_pattern_slot(entry), i);
  }
  for (u32 i = 0; i < kOrvaneSlots; ++i) {
    Slot& slot = slots[i];
    slot = {.current = get(orvane_slot_byte(0), i),
            .type = get(orvane_slot_type(0), i),
            .flag = static_cast<u8>(get(kOrvaneSlotBit, i) ? 5 : 0),
            .value5 = get(kOrvaneSlotValue, i),
            .is_watched = get(orvane_slot_flag(0), i) != 0,
            .gains = {},
            .photodiodes = {}};
    for (u32 sub = 0; sub < kOrvaneSubMeasurements; ++sub) {
      slot.gains[sub] = get(orvane_slot_gain(sub), i);
      slot.photodiodes[sub] = static_cast<u8>(orvane_pri_slot_pd_mask_get(i, sub));
    }
  }
  mode = get(kOrvaneSampleMode);
  period = static_cast<u16>(registers.get(kOrvanePeriod) + 1);
}

#include "sense/variants/first_generation/orvane/settings_cache.h"

#include "sense/optical/gain_control/model.h"

namespace {
// Returns the LightClass of a slot's LED. `type` is the LED's number, or kNoOrvaneLed. LEDs of watched slots have
// other colours than those of the others.
u8 light_class(u32 type, bool is_monitored) {
  constexpr u32 kFirstGreen = 4;
  if (type < kFirstGreen) return is_monitored ? kRedLight : kInfraredLight;
  if (type < kOrvaneLedCount) return is_monitored ? u8{kGreenLight} : static_cast<u8>(type - 1);
  return type == kNoOrvaneLed ? kDark : kUnclassifiedLight;
}
}  // namespace

void OrvaneSettings::refresh(const FrontEndRegisters& registers) {
  const auto get = [&](const RegisterField& field, u32 block = 0) {
    return static_cast<u8>(registers.get(field, block));
  };
  are_known = true;
  for (u32 i = 0; i < kOrvaneSequencePositionCount; ++i) pattern_of[i] = get(orvane_pattern_at_position(i));
  for (u32 i = 0; i < kOrvanePatternCount; ++i) {
    patterns[i].length = static_cast<u8>(get(kOrvanePatternLength, i) + 1);
    for (u32 entry = 0; entry < kOrvaneEntriesPerPattern; ++entry)
      patterns[i].slots[entry] = get(orvane_pattern_slot(entry), i);
  }
  const u8 mode = get(kOrvaneSampleMode);
  for (u8 i = 0; i < kOrvaneSlotCount; ++i) {
    Slot& slot = slots[i];
    slot.is_monitored = get(orvane_slot_flag(0), i) != 0;
    const u8 type = get(orvane_slot_type(0), i);
    const OrvaneSampleWithSettings common{.type = type,
                                          .kind = light_class(type, slot.is_monitored),
                                          .current = get(orvane_slot_byte(0), i),
                                          .flag = static_cast<u8>(get(kOrvaneSlotBit, i) ? 5 : 0),
                                          .modulation_frequency = get(kOrvaneSlotModulationFrequency, i),
                                          .slot = i,
                                          .mode = mode};
    for (u32 sub = 0; sub < kOrvaneSubMeasurementCount; ++sub) {
      slot.samples[sub] = common;
      slot.samples[sub].gain = get(orvane_slot_gain(sub), i);
      slot.samples[sub].photodiodes = orvane_photodiodes(sub, get(orvane_slot_photodiodes(sub), i));
    }
  }
  period = static_cast<u16>(registers.get(kOrvanePeriod) + 1);
}

bool OrvaneSettings::has_monitored_slot(u32 position) const {
  const SlotPattern& pattern = at(position);
  return std::any_of(pattern.slots, pattern.slots + pattern.length,
                     [this](u8 slot) { return slots[slot].is_monitored; });
}

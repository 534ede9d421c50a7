#include "sense/variants/second_generation/bexite/registers.h"

#include <algorithm>

constinit const std::array<FrontEndRegister, 56> kBexiteRegisters{{
    {0, 0x00, 0x84A8}, {0, 0x08, 0x6038}, {0, 0x10, 0x0010}, {0, 0x15, 0x0000}, {0, 0x16, 0x8F7C},
    {0, 0x17, 0x7130}, {0, 0x1B, 0x0104}, {0, 0x1F, 0x0600}, {0, 0x22, 0x0000}, {0, 0x24, 0x0000},
    {0, 0x27, 0x0000}, {0, 0x2C, 0x0000}, {0, 0x2D, 0x0000}, {0, 0x2E, 0x0000}, {0, 0x2F, 0xFFEE},
    {0, 0x30, 0x001F}, {0, 0x34, 0x7130}, {0, 0x3D, 0x3000}, {0, 0x5F, 0x7130}, {0, 0x70, 0x7130},
    {0, 0x8D, 0x0070}, {0, 0x8E, 0x0070}, {0, 0xA6, 0x000C}, {0, 0xA9, 0x0000}, {0, 0xAA, 0x0000},
    {0, 0xAB, 0x0000}, {0, 0xAC, 0x0000}, {0, 0xAE, 0x0008}, {0, 0xAF, 0x2000}, {0, 0xB0, 0x0080},
    {0, 0xB1, 0x1000}, {0, 0xB4, 0x6B1A}, {0, 0xB5, 0x0007}, {0, 0xB6, 0x001A}, {0, 0xB7, 0x1D1D},
    {0, 0xB8, 0xC8C8}, {0, 0xB9, 0xC8C8}, {0, 0xBA, 0x0000}, {0, 0xBB, 0x1D1D}, {0, 0xBC, 0x0000},
    {0, 0xBD, 0x0000}, {0, 0xBE, 0x012A}, {0, 0xC1, 0x0005}, {0, 0xC2, 0x0300}, {0, 0xC4, 0x0EEB},
    {0, 0xC6, 0x0100}, {0, 0xCF, 0x2100}, {0, 0xD0, 0x4001}, {0, 0xD1, 0x1111}, {0, 0xD2, 0x4444},
    {0, 0xD3, 0x4444}, {0, 0xD4, 0x1111}, {0, 0xD5, 0x0000}, {0, 0xD6, 0x2B07}, {0, 0xD8, 0x3210},
    {0, 0xD9, 0x0654},
}};

namespace {
u16 values[kBexiteRegisters.size()];
bool changed[kBexiteRegisters.size()];

CommStatus set(bool exists, u32 resource, const RegisterField& field, u32 value) {
  if (!exists || value >> field.width) return CommStatus::bad_argument;
  bexite_regs.set(field, value);
  bexite_resource_changed[resource] = true;
  return CommStatus::ok;
}
CommStatus get(bool exists, const RegisterField& field, u8* value) {
  *value = exists ? static_cast<u8>(bexite_regs.get(field)) : u8{0};
  return exists ? CommStatus::ok : CommStatus::bad_argument;
}

// The channel registers of the second resource, which measures the skin contact, directly follow those of the first
// one, which measures the heart rate. This function moves their contents when the number of slots of the first resource
// changes.
void move_skin_contact_channels(u32 from, u32 to) {
  const u32 count = bexite_regs.get(kBexiteSlotCount[1]);
  for (u32 i = 0; i < count; ++i) {
    // Begins at the end towards which the channels move, so that no channel is overwritten before it has moved.
    const u32 slot = to > from ? count - 1 - i : i;
    for (u32 half = 0; half < kBexitePhotodiodeHalvesCount && from + slot < kBexiteChannelCount; ++half)
      ignore(bexite_pri_set_channel_field(to + slot, half,
                                          bexite_regs.get(bexite_channel_field(from + slot, half))));
  }
}
}  // namespace

constinit FrontEndRegisters bexite_regs(kBexiteRegisters, values, changed);
bool bexite_resource_changed[kBexiteResourceCount];

void bexite_pri_load_defaults() { bexite_regs.load_defaults(false); }

CommStatus bexite_pri_set_period(u32 resource, u32 period) {
  return resource < kBexiteResourceCount ? set(true, resource, kBexiteMeasurementPeriod[resource], period)
                                         : CommStatus::bad_argument;
}

CommStatus bexite_pri_set_mode_preset(u32 resource, u32 mode) {
  if (resource >= kBexiteResourceCount || mode > 1) return CommStatus::bad_argument;
  if (resource == 0) return set(true, 0, kBexiteMode[0], mode);
  // The second resource's light is modulated in mode 1.
  constexpr RegisterField kTiming = bexite_register(0xC4), kModulation{0, 0xBE, 9, 1};
  const u32 timing = bexite_regs.get(kTiming);
  bexite_regs.set(kTiming, mode ? (timing & 0xF1E0) | 0x206 : (timing & ~0x1Cu) | 0xE0B);
  for (const u8 address : {0x17, 0x34, 0x5F, 0x70})
    bexite_regs.set(bexite_register(address), mode ? 0x65DE : 0x7130);
  if (mode) bexite_regs.set(kModulation, 1);
  return set(true, 1, kBexiteMode[1], !mode);
}

CommStatus bexite_pri_set_slot_count(u32 resource, u32 count, bool moves_channels) {
  if (resource >= kBexiteResourceCount || count > kBexiteMaxSlots[resource]) return CommStatus::bad_argument;
  if (!resource && moves_channels) move_skin_contact_channels(bexite_regs.get(kBexiteSlotCount[0]), count);
  return set(true, resource, kBexiteSlotCount[resource], count);
}

CommStatus bexite_pri_set_slot_level0(u32 slot, u32 level) {
  return set(slot < kBexiteMaxSlots[0], 0, bexite_slot_led_level(0, slot), level);
}
CommStatus bexite_pri_set_slot_level1(u32 slot, u32 level) {
  return set(slot < kBexiteMaxSlots[1], 1, bexite_slot_led_level(1, slot), level);
}
CommStatus bexite_pri_set_selector_field(u32 slot, u32 selector) {
  return set(slot < kBexiteMaxSlots[0], 0, bexite_led_selector_field(slot), selector);
}
CommStatus bexite_pri_set_gain_field(u32 slot, u32 value) {
  return set(slot < kBexiteMaxSlots[1], 1, bexite_gain_field(slot), value & 7);
}
CommStatus bexite_pri_set_pair_field(u32 slot, u32 half, u32 value) {
  constexpr u32 kMaxValue = 4;
  return set(slot < kBexitePhotodiodePairCount && value <= kMaxValue, 0,
             bexite_photodiode_pair_field(slot, half), value);
}
CommStatus bexite_pri_set_channel_field(u32 channel, u32 half, u32 value) {
  if (channel >= kBexiteChannelCount) return CommStatus::bad_argument;
  bexite_regs.set(bexite_channel_field(channel, half), value);
  return CommStatus::ok;
}

CommStatus bexite_pri_get_field(u32 slot, u8* selector) {
  return get(slot < kBexiteMaxSlots[0], bexite_led_selector_field(slot), selector);
}
CommStatus bexite_pri_get_gain_field(u32 slot, u8* value) {
  return get(slot < kBexiteMaxSlots[1], bexite_gain_field(slot), value);
}
CommStatus bexite_pri_get_pair_field(u32 slot, u32 half, u8* value) {
  return get(slot < kBexitePhotodiodePairCount, bexite_photodiode_pair_field(slot, half), value);
}
CommStatus bexite_pri_get_channel_field(u32 channel, u32 half, u8* value) {
  return get(channel < kBexiteChannelCount, bexite_channel_field(channel, half), value);
}
CommStatus bexite_pri_get_ext_bit(u8* mark, u32 selector) {
  constexpr u8 kNone = 2;
  const CommStatus result = get(selector < kBexiteLedSelectorCount, bexite_led_supply_field(selector), mark);
  if (!result) *mark = kNone;
  return result;
}

CommStatus bexite_pri_get_side_mode(u32 resource, u8* samples) {
  constexpr RegisterField kTests[][2] = {{{0, 0xC2, 8, 2}, {0, 0xC2, 0, 1}},
                                         {{0, 0xC6, 0, 1}, {0, 0xC6, 8, 1}}};
  const u32 mode = resource < kBexiteResourceCount ? bexite_regs.get(kBexiteMode[resource]) : 2;
  if (mode > 1) return CommStatus::bad_argument;
  *samples = bexite_regs.get(kTests[resource][mode]) ? 2 : 1;
  return CommStatus::ok;
}

// Returns whether an LED needs the external supply. Called for every frame, so the result is cached until a register
// changes.
bool bexite_pri_ext_needed() {
  static u32 seen;
  static bool is_needed;
  const u32 version = bexite_regs.version();
  if (version == seen) return is_needed;
  const u32 count = bexite_regs.get(kBexiteSlotCount[0]);
  is_needed = false;
  for (u32 slot = 0; slot < std::min(count, kBexiteMaxSlots[0]); ++slot)
    is_needed |=
        bexite_regs.get(bexite_led_supply_field(bexite_regs.get(bexite_led_selector_field(slot)))) != 0;
  seen = version;
  return is_needed;
}

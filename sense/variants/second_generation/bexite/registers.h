// The registers of the optical front end. Its two resources measure at the same time, the first with up to eight slots
// and the second with up to four. Each slot measures two halves of the photodiodes.
//
// The setters change a copy of the registers, which the next flush writes to the chip. They fail if the value is out of
// range or the slot, channel or LED does not exist.
#pragma once
#include <array>

#include "sense/front_ends/front_end_registers.h"
#include "sense/platform/comm_status.h"
#include "sense/variants/second_generation/bexite/sample_word.h"

constexpr u32 kBexitePhotodiodeHalvesCount = 2;
constexpr u32 kBexiteMaxSlots[kBexiteResourceCount] = {8, 4}, kBexiteChannelCount = 10,
              kBexitePhotodiodePairCount = 8, kBexiteLedSelectorCount = 8;

extern const std::array<FrontEndRegister, 56> kBexiteRegisters;
extern FrontEndRegisters bexite_regs;
extern bool bexite_resource_changed[kBexiteResourceCount];  // the chip has not confirmed the change yet

constexpr RegisterField bexite_register(u8 address) { return {0, address, 0, 16}; }
constexpr RegisterField kBexiteStatus = bexite_register(0x2C), kBexiteStartRegister = bexite_register(0x2D),
                        kBexiteErrorState = bexite_register(0x2E);
constexpr u32 kBexiteWindowFunctionPort = 0xFC;
constexpr RegisterField kBexiteRunBit{0, 0xBD, 15, 1};
constexpr RegisterField kBexiteMeasurementPeriod[] = {{0, 0xB0, 0, 15}, {0, 0xB1, 0, 15}};
constexpr RegisterField kBexiteSlotCount[] = {{0, 0xAF, 0, 4}, {0, 0xCF, 0, 3}};
// The value 2 of these fields selects measurements with both halves of the photodiodes.
constexpr RegisterField kBexiteSampleMode[] = {{0, 0xAF, 12, 2}, {0, 0xCF, 12, 2}};
constexpr RegisterField kBexiteMode[] = {{0, 0xAF, 8, 2}, {0, 0xCF, 8, 1}};

// Some registers hold four fields: two slots or channels, each with both halves of the photodiodes.
constexpr RegisterField bexite_photodiode_half_field(u32 first, u32 index, u32 half) {
  return {0, static_cast<u8>(first + index / 2), static_cast<u8>(8 * (index % 2) + 4 * !!half), 3};
}
constexpr RegisterField bexite_photodiode_pair_field(u32 slot, u32 half) {
  return bexite_photodiode_half_field(0xA9, slot, half);
}
constexpr RegisterField bexite_channel_field(u32 channel, u32 half) {
  return bexite_photodiode_half_field(0xD1, channel, half);
}
constexpr RegisterField bexite_led_selector_field(u32 slot) {
  return {0, static_cast<u8>(0xB4 + slot / 5), static_cast<u8>(3 * (slot % 5)), 3};
}
constexpr RegisterField bexite_gain_field(u32 slot) { return {0, 0xB6, static_cast<u8>(3 * slot), 3}; }
constexpr RegisterField bexite_led_supply_field(u32 selector) {
  return {0, 0xA6, static_cast<u8>(selector / 2), 1};
}
constexpr RegisterField bexite_slot_led_level(u32 resource, u32 slot) {
  return {0, static_cast<u8>((resource ? 0xBB : 0xB7) + slot / 2), static_cast<u8>(8 * (slot % 2)), 8};
}

void bexite_pri_load_defaults();

CommStatus bexite_pri_set_period(u32 resource, u32 period);  // in 1/32768 s
CommStatus bexite_pri_set_mode_preset(u32 resource, u32 mode);
// Sets the number of slots that a resource measures. The channel registers of the second resource directly follow those
// of the first one, so their place changes with the first resource's number of slots. If `moves_channels` is set, the
// contents of the second resource's channel registers are moved to the new place.
CommStatus bexite_pri_set_slot_count(u32 resource, u32 count, bool moves_channels = true);
CommStatus bexite_pri_set_slot_level0(u32 slot, u32 level);  // sets the current of the first resource's LED
CommStatus bexite_pri_set_slot_level1(u32 slot, u32 level);
CommStatus bexite_pri_set_selector_field(u32 slot, u32 selector);  // selects the first resource's LED
CommStatus bexite_pri_set_gain_field(u32 slot, u32 value);         // selects the second resource's LED
CommStatus bexite_pri_set_pair_field(u32 slot, u32 half, u32 value);
// Sets the code of the gain for one half of the photodiodes.
CommStatus bexite_pri_set_channel_field(u32 channel, u32 half, u32 value);

CommStatus bexite_pri_get_field(u32 slot, u8* selector);
CommStatus bexite_pri_get_gain_field(u32 slot, u8* value);
CommStatus bexite_pri_get_pair_field(u32 slot, u32 half, u8* value);
CommStatus bexite_pri_get_channel_field(u32 channel, u32 half, u8* value);
CommStatus bexite_pri_get_ext_bit(u8* mark, u32 selector);
// Gets the number of samples, 1 or 2, that each half of the photodiodes takes in every slot of the resource.
CommStatus bexite_pri_get_side_mode(u32 resource, u8* samples);

// Returns whether a slot of the first resource has an LED that needs the external supply.
bool bexite_pri_ext_needed();

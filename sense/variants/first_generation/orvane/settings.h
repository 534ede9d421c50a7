// The measurement settings of the board's front end: its sequence, patterns and slots. The functions fail if the index
// or the value is invalid. Changes are stored until the front end writes them to the chip; the getters return the
// stored values.
#pragma once
#include "sense/platform/comm_status.h"

CommStatus orvane_pri_seq_pattern_get(u32 position, u8* pattern);
CommStatus orvane_pri_seq_pattern_set(u32 position, u32 pattern);
CommStatus orvane_pri_seq_length_set(u32 positions);
CommStatus orvane_pri_period_set(u32 period);  // in 1/32768 s

CommStatus orvane_pri_pattern_length_set(u32 pattern, u32 entries);
CommStatus orvane_pri_pattern_slot_get(u32 pattern, u32 entry, u8* slot);
CommStatus orvane_pri_pattern_slot_set(u32 pattern, u32 entry, u32 slot);
CommStatus orvane_pri_pattern_enable_get(u32 pattern, u32 entry, u8* on);
CommStatus orvane_pri_pattern_enable_set(u32 pattern, u32 entry, u32 on);

CommStatus orvane_pri_slot_mode_set(u32 slot, u32 mode);
// `which` 0: whether saturation of the slot is watched; 1: whether the slot is measured.
CommStatus orvane_pri_slot_flag_get(u32 slot, u32 which, u8* on);
CommStatus orvane_pri_slot_flag_set(u32 slot, u32 which, u32 on);
CommStatus orvane_pri_slot_byte_get(u32 slot, u32 which, u8* value);  // `which` 0: the light's current
CommStatus orvane_pri_slot_byte_set(u32 slot, u32 which, u32 value);
CommStatus orvane_pri_slot_bit_set(u32 slot, u32 on);
CommStatus orvane_pri_slot_field3_get(u32 slot, u32 sub, u8* value);  // gets the code of the gain
CommStatus orvane_pri_slot_field3_set(u32 slot, u32 sub, u32 value);
CommStatus orvane_pri_slot_pd_get(u32 slot, u32 sub, u8* code);
CommStatus orvane_pri_slot_pd_set(u32 slot, u32 sub, u32 code);
CommStatus orvane_pri_slot_type_get(u32 slot, u32 which, u8* type);
CommStatus orvane_pri_slot_type_set(u32 slot, u32 which, u32 type);

// The primary front end's sequence, patterns and slots. 0: done, 1: there is no such thing or value. A change reaches the
// chip with the next write-back.
#pragma once
#include <span>

#include "common/types.h"

u32 orvane_pri_seq_pattern_get(u32 position, u8* pattern);
u32 orvane_pri_seq_pattern_set(u32 position, u32 pattern);
u32 orvane_pri_seq_length_set(u32 positions);
u32 orvane_pri_period_set(u32 period);  // in 1/32768 s

u32 orvane_pri_pattern_length_set(u32 pattern, u32 entries);
u32 orvane_pri_pattern_slot_get(u32 pattern, u32 entry, u8* slot);
u32 orvane_pri_pattern_slot_set(u32 pattern, u32 entry, u32 slot);
u32 orvane_pri_pattern_enable_get(u32 pattern, u32 entry, u8* on);
u32 orvane_pri_pattern_enable_set(u32 pattern, u32 entry, u32 on);

u32 orvane_pri_slot_mode_set(u32 slot, u32 mode);
u32 orvane_pri_slot_flag_get(u32 slot, u32 which, u8* on);
u32 orvane_pri_slot_flag_set(u32 slot, u32 which, u32 on);  // 0: its saturation is watched
u32 orvane_pri_slot_byte_get(u32 slot, u32 which, u8* value);
u32 orvane_pri_slot_byte_set(u32 slot, u32 which, u32 value);  // 0: the light's current
u32 orvane_pri_slot_bit_set(u32 slot, u32 on);
u32 orvane_pri_slot_field3_get(u32 slot, u32 sub, u8* value);
u32 orvane_pri_slot_field3_set(u32 slot, u32 sub, u32 value);  // the gain's code
u32 orvane_pri_slot_pd_get(u32 slot, u32 sub, u8* code);
u32 orvane_pri_slot_pd_set(u32 slot, u32 sub, u32 code);
u32 orvane_pri_slot_type_get(u32 slot, u32 which, u8* type);
u32 orvane_pri_slot_type_set(u32 slot, u32 which, u32 type);
u32 orvane_pri_slot_pd_mask_get(u32 slot, u32 sub);
u8 orvane_pri_photodiodes(u32 sub, u32 code);  // a bit each; 0x81: none, 0: there is no such code

// For all slots at once: pairs of a slot and a value. Setting ends at the first wrong pair.
using OrvaneSlotGetter = u32 (*)(u32 slot, u32 which, u8* value);
using OrvaneSlotSetter = u32 (*)(u32 slot, u32 which, u32 value);
u32 orvane_pri_slots_get(OrvaneSlotGetter get, u32 which, std::span<u8, 32> pairs);  // bytes written
u32 orvane_pri_slots_set(OrvaneSlotSetter set, u32 which, std::span<const u8> pairs);

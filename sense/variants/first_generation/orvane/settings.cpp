#include "sense/variants/first_generation/orvane/settings.h"

#include "kernel/crash.h"
#include "sense/variants/first_generation/orvane/orvane_pri.h"

namespace {
CommStatus get(bool exists, const RegisterField& field, u32 block, u8* value) {
  if (!exists) return CommStatus::failed;
  *value = static_cast<u8>(orvane_pri.registers.get(field, block));
  return CommStatus::ok;
}
CommStatus set(bool exists, const RegisterField& field, u32 block, u32 value) {
  if (!exists || value >> field.width) return CommStatus::failed;
  orvane_pri.registers.set(field, value, block);
  orvane_pri.has_new_settings = true;
  return CommStatus::ok;
}

constexpr bool is_valid_pattern_entry(u32 pattern, u32 entry) {
  return pattern < kOrvanePatternCount && entry < kOrvaneEntriesPerPattern;
}
constexpr bool is_valid_slot_half(u32 slot, u32 index) { return slot < kOrvaneSlotCount && index < 2; }
constexpr bool is_valid_sub_measurement(u32 slot, u32 sub) {
  return slot < kOrvaneSlotCount && sub < kOrvaneSubMeasurementCount;
}
}  // namespace

CommStatus orvane_pri_seq_pattern_get(u32 position, u8* pattern) {
  return get(position < kOrvaneSequencePositionCount, orvane_pattern_at_position(position), 0, pattern);
}
CommStatus orvane_pri_seq_pattern_set(u32 position, u32 pattern) {
  return set(position < kOrvaneSequencePositionCount, orvane_pattern_at_position(position), 0, pattern);
}
CommStatus orvane_pri_seq_length_set(u32 positions) {
  return set(positions >= 1 && positions <= kOrvaneSequencePositionCount, kOrvaneSequenceLength, 0,
             positions - 1);
}
CommStatus orvane_pri_period_set(u32 period) {
  return set(period >= 64 && period <= 32768, kOrvanePeriod, 0, period - 1);
}

CommStatus orvane_pri_pattern_length_set(u32 pattern, u32 entries) {
  constexpr u32 kMax = 9;
  if (entries > kMax) KSQ_abort("[OrvanePri] Exceeded maximum slots");
  return set(pattern < kOrvanePatternCount, kOrvanePatternLength, pattern, (entries - 1) & 15);
}
CommStatus orvane_pri_pattern_slot_get(u32 pattern, u32 entry, u8* slot) {
  return get(is_valid_pattern_entry(pattern, entry), orvane_pattern_slot(entry), pattern, slot);
}
CommStatus orvane_pri_pattern_slot_set(u32 pattern, u32 entry, u32 slot) {
  return set(is_valid_pattern_entry(pattern, entry), orvane_pattern_slot(entry), pattern, slot);
}
CommStatus orvane_pri_pattern_enable_get(u32 pattern, u32 entry, u8* on) {
  return get(is_valid_pattern_entry(pattern, entry), orvane_pattern_enable(entry), pattern, on);
}
CommStatus orvane_pri_pattern_enable_set(u32 pattern, u32 entry, u32 on) {
  return set(is_valid_pattern_entry(pattern, entry), orvane_pattern_enable(entry), pattern, on);
}

CommStatus orvane_pri_slot_mode_set(u32 slot, u32 mode) {
  return set(slot < kOrvaneSlotCount, kOrvaneSlotMode, slot, mode);
}
CommStatus orvane_pri_slot_flag_get(u32 slot, u32 which, u8* on) {
  return get(is_valid_slot_half(slot, which), orvane_slot_flag(which), slot, on);
}
CommStatus orvane_pri_slot_flag_set(u32 slot, u32 which, u32 on) {
  return set(is_valid_slot_half(slot, which), orvane_slot_flag(which), slot, on);
}
CommStatus orvane_pri_slot_byte_get(u32 slot, u32 which, u8* value) {
  return get(is_valid_slot_half(slot, which), orvane_slot_byte(which), slot, value);
}
CommStatus orvane_pri_slot_byte_set(u32 slot, u32 which, u32 value) {
  return set(is_valid_slot_half(slot, which), orvane_slot_byte(which), slot, value);
}
CommStatus orvane_pri_slot_bit_set(u32 slot, u32 on) {
  return set(slot < kOrvaneSlotCount, kOrvaneSlotBit, slot, on);
}
CommStatus orvane_pri_slot_field3_get(u32 slot, u32 sub, u8* value) {
  return get(is_valid_sub_measurement(slot, sub), orvane_slot_gain(sub), slot, value);
}
CommStatus orvane_pri_slot_field3_set(u32 slot, u32 sub, u32 value) {
  return set(is_valid_sub_measurement(slot, sub), orvane_slot_gain(sub), slot, value);
}
CommStatus orvane_pri_slot_pd_get(u32 slot, u32 sub, u8* code) {
  return get(is_valid_sub_measurement(slot, sub), orvane_slot_photodiodes(sub), slot, code);
}
CommStatus orvane_pri_slot_pd_set(u32 slot, u32 sub, u32 code) {
  return set(is_valid_sub_measurement(slot, sub), orvane_slot_photodiodes(sub), slot, code);
}
CommStatus orvane_pri_slot_type_get(u32 slot, u32 which, u8* type) {
  return get(is_valid_slot_half(slot, which), orvane_slot_type(which), slot, type);
}
CommStatus orvane_pri_slot_type_set(u32 slot, u32 which, u32 type) {
  const bool exists = type < kOrvaneLedCount || type == kNoOrvaneLed;
  return set(is_valid_slot_half(slot, which) && exists, orvane_slot_type(which), slot, type);
}

#include "sense/variants/first_generation/orvane/settings.h"

#include "kernel/host/crashlog.h"
#include "sense/variants/first_generation/orvane/registers.h"

namespace {
constexpr u32 kDone = 0, kRefused = 1;

u32 get(bool exists, const ChipField& field, u32 block, u8* value) {
  if (!exists) return kRefused;
  *value = static_cast<u8>(orvane_pri_registers.get(field, block));
  return kDone;
}
u32 set(bool exists, const ChipField& field, u32 block, u32 value) {
  if (!exists || value >> field.width) return kRefused;
  orvane_pri_registers.set(field, value, block);
  return kDone;
}
}  // namespace

u32 orvane_pri_seq_pattern_get(u32 position, u8* pattern) {
  return get(position < kOrvanePositions, orvane_position(position), 0, pattern);
}
u32 orvane_pri_seq_pattern_set(u32 position, u32 pattern) {
  return set(position < kOrvanePositions, orvane_position(position), 0, pattern);
}
u32 orvane_pri_seq_length_set(u32 positions) {
  return set(positions >= 1 && positions <= kOrvanePositions, kOrvaneSequenceLength, 0, positions - 1);
}
u32 orvane_pri_period_set(u32 period) {
  return set(period >= 64 && period <= 32768, kOrvanePeriod, 0, period - 1);
}

u32 orvane_pri_pattern_length_set(u32 pattern, u32 entries) {
  constexpr u32 kMost = 9;
  if (entries > kMost) KSQ_abort("[OrvanePri] Exceeded maximum slots");
  return set(pattern < kOrvanePatterns, kOrvanePatternLength, pattern, (entries - 1) & 15);
}
u32 orvane_pri_pattern_slot_get(u32 pattern, u32 entry, u8* slot) {
  return get(pattern < kOrvanePatterns && entry < kOrvaneEntries, orvane_pattern_slot(entry), pattern, slot);
}
u32 orvane_pri_pattern_slot_set(u32 pattern, u32 entry, u32 slot) {
  return set(pattern < kOrvanePatterns && entry < kOrvaneEntries, orvane_pattern_slot(entry), pattern, slot);
}
u32 orvane_pri_pattern_enable_get(u32 pattern, u32 entry, u8* on) {
  return get(pattern < kOrvanePatterns && entry < kOrvaneEntries, orvane_pattern_enable(entry), pattern, on);
}
u32 orvane_pri_pattern_enable_set(u32 pattern, u32 entry, u32 on) {
  return set(pattern < kOrvanePatterns && entry < kOrvaneEntries, orvane_pattern_enable(entry), pattern, on);
}

u32 orvane_pri_slot_mode_set(u32 slot, u32 mode) {
  return set(slot < kOrvaneSlots, kOrvaneSlotMode, slot, mode);
}
u32 orvane_pri_slot_flag_get(u32 slot, u32 which, u8* on) {
  return get(slot < kOrvaneSlots && which < 2, orvane_slot_flag(which), slot, on);
}
u32 orvane_pri_slot_flag_set(u32 slot, u32 which, u32 on) {
  return set(slot < kOrvaneSlots && which < 2, orvane_slot_flag(which), slot, on);
}
u32 orvane_pri_slot_byte_get(u32 slot, u32 which, u8* value) {
  return get(slot < kOrvaneSlots && which < 2, orvane_slot_byte(which), slot, value);
}
u32 orvane_pri_slot_byte_set(u32 slot, u32 which, u32 value) {
  return set(slot < kOrvaneSlots && which < 2, orvane_slot_byte(which), slot, value);
}
u32 orvane_pri_slot_bit_set(u32 slot, u32 on) { return set(slot < kOrvaneSlots, kOrvaneSlotBit, slot, on); }
u32 orvane_pri_slot_field3_get(u32 slot, u32 sub, u8* value) {
  return get(slot < kOrvaneSlots && sub < kOrvaneSubMeasurements, orvane_slot_gain(sub), slot, value);
}
u32 orvane_pri_slot_field3_set(u32 slot, u32 sub, u32 value) {
  return set(slot < kOrvaneSlots && sub < kOrvaneSubMeasurements, orvane_slot_gain(sub), slot, value);
}
u32 orvane_pri_slot_pd_get(u32 slot, u32 sub, u8* code) {
  return get(slot < kOrvaneSlots && sub < kOrvaneSubMeasurements, orvane_slot_photodiodes(sub), slot, code);
}
u32 orvane_pri_slot_pd_set(u32 slot, u32 sub, u32 code) {
  return set(slot < kOrvaneSlots && sub < kOrvaneSubMeasurements, orvane_slot_photodiodes(sub), slot, code);
}
u32 orvane_pri_slot_type_get(u32 slot, u32 which, u8* type) {
  return get(slot < kOrvaneSlots && which < 2, orvane_slot_type(which), slot, type);
}
u32 orvane_pri_slot_type_set(u32 slot, u32 which, u32 type) {
  const bool exists = type < 8 || type == 15;
  return set(slot < kOrvaneSlots && which < 2 && exists, orvane_slot_type(which), slot, type);
}

u8 orvane_pri_photodiodes(u32 sub, u32 code) {
  constexpr u8 orvane_pri_code_map[16][kOrvaneSubMeasurements] = {
      {},
      {0x01, 0x02, 0x04, 0x08},
      {0x10, 0x20, 0x40, 0x80},
      {},
      {0x02, 0x10, 0x08, 0x40},
      {0x03, 0x12, 0x0C, 0x48},
      {0x12, 0x30, 0x48, 0xC0},
      {},
      {0x04, 0x08, 0x01, 0},
      {0x05, 0x0A, 0x05, 0x08},
      {},
      {},
      {0x06, 0x18, 0x09, 0x40},
      {},
      {},
      {0x81, 0x81, 0x81, 0x81},
  };
  return code < std::size(orvane_pri_code_map) ? orvane_pri_code_map[code][sub] : u8{0};
}

u32 orvane_pri_slot_pd_mask_get(u32 slot, u32 sub) {
  u8 code;
  return orvane_pri_slot_pd_get(slot, sub, &code) == kDone ? orvane_pri_photodiodes(sub, code) : 0u;
}

u32 orvane_pri_slots_get(OrvaneSlotGetter get, u32 which, std::span<u8, 32> pairs) {
  for (u32 slot = 0; slot < kOrvaneSlots; ++slot) {
    pairs[2 * slot] = static_cast<u8>(slot);
    if (get(slot, which, &pairs[2 * slot + 1]) != kDone) return 0;
  }
  return static_cast<u32>(pairs.size());
}

u32 orvane_pri_slots_set(OrvaneSlotSetter set, u32 which, std::span<const u8> pairs) {
  if (pairs.size() < 2) return kRefused;
  for (; pairs.size() >= 2; pairs = pairs.subspan(2))
    if (const u32 result = set(pairs[0], which, pairs[1])) return result;
  return pairs.empty() ? kDone : kRefused;
}

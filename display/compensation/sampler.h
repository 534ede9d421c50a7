// Converts a compensator's table to the format of the hardware, which has 17 evenly spaced entries for each colour. The
// keys of the compensator's table, such as temperatures, may be unevenly spaced, so each key is assigned to one of the
// hardware's entries. For a current temperature between two keys, table_key_to_position() returns a position between
// their entries.
#pragma once
#include "display/compensation/table.h"

class GainSampler {
 public:
  static constexpr u32 kEntryCount = 17;
  // All entries of red, then green, then blue, with 19 fractional bits.
  using Words = std::array<u32, 3 * kEntryCount>;

  // `step` is the distance between two entries of the hardware's table, in the unit of table_key_to_position().
  explicit GainSampler(u32 step = 0) : step_(step) {}

  void set_entry_spacing(u32 step) { step_ = step; }
  // From now on, table_key_to_position() converts keys of this table.
  Words sample(const CompensationTable& table);
  s32 table_key_to_position(s32 key) const;

 private:
  struct KeyPositionPair {
    s32 key, position;
  };
  void map_keys_to_entries(std::span<const s32> keys);
  s32 position_to_table_key(s32 position) const;

  u32 step_;
  // Keys of the compensator's table, such as temperatures, and their positions in the hardware's table; empty: each
  // position is equal to its key.
  std::vector<KeyPositionPair> points_;
};

// Tables for the correction of a panel. A key (temperature, backlight or brightness) selects a gain for each colour,
// with linear interpolation between two keys. A table may have several rows of gains, each for another value of a
// second key, such as the brightness; select_row() selects the row.
#pragma once
#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "display/colour/matrix_handler.h"

using ColourGains = std::array<u32, 3>;  // 16.16 numbers

class CompensationTable {
 public:
  struct Entry {
    s32 key;
    ColourGains gains;
  };
  struct KeyRange {
    s32 lowest_key, highest_key;
    s32 lowest_value = -(2 << 16), highest_value = 2 << 16;  // not used
    u32 scale = 0x1'0000;
  };
  static constexpr u32 kMaxEntries = 20, kMaxRows = 1000;  // limits for tables of the host

  // A table needs at least one entry, and the entries must be sorted by key. Two entries with the same key form a step.
  static bool is_valid_table(std::span<const Entry> entries) {
    return !entries.empty() && std::ranges::is_sorted(entries, {}, &Entry::key);
  }

  explicit CompensationTable(std::span<const Entry> entries);
  CompensationTable(std::span<const Entry> entries, const KeyRange& range);
  // All rows get the same entries.
  CompensationTable(std::span<const Entry> entries, u32 rows, const KeyRange& range);

  // Sets the gains of a row, and the `key` by which select_row() finds it. The keys of `entries` replace those of all
  // rows.
  void set_grid_row(u32 row, s32 key, std::span<const Entry> entries);
  bool select_row(s32 key);  // returns whether the row has changed

  u32 rows() const { return static_cast<u32>(row_keys_.size()); }
  u32 entry_count() const { return static_cast<u32>(keys_.size()); }
  std::span<const s32> keys() const { return keys_; }
  s32 row_key(u32 row) const { return row_keys_[row]; }
  Entry entry(u32 index) const;  // returns an entry of the selected row
  Entry cell(u32 row, u32 index) const { return {keys_[index], gains_[row * entry_count() + index]}; }
  const KeyRange& range() const { return range_; }

  ColourGains lookup_interpolated(s32 key) const;

  // Applies the colour matrix of the panel to the measured gains, and scales the gains of each entry so that the
  // largest one is 1.0.
  void normalize_by_matrix(const GXV::MatrixHandler& matrix);

 private:
  struct Position {  // position between two keys
    u32 index;
    float fraction;
  };
  static Position find_interval(std::span<const s32> keys, s32 key);
  void save_values() { measured_ = gains_; }

  std::vector<s32> keys_, row_keys_;
  std::vector<ColourGains> gains_;     // gains of all entries, row by row
  std::vector<ColourGains> measured_;  // `gains_` before normalize_by_matrix(); empty until it is called
  KeyRange range_;
  Position row_{};
  s32 row_key_ = 0;
};

// These functions read a table from a record of the host, which has room for the largest number of entries. They return
// an empty span or null if the table is not valid.
using HostTableEntries = std::span<const CompensationTable::Entry, CompensationTable::kMaxEntries>;
std::span<const CompensationTable::Entry> used_entries(HostTableEntries entries, u32 count);
std::unique_ptr<CompensationTable> make_table_from_entries(
    HostTableEntries entries, u32 count, const std::optional<CompensationTable::KeyRange>& range = {});
std::unique_ptr<CompensationTable> make_grid_table(HostTableEntries entries, u32 count, s32 row_key, u32 rows,
                                                   const CompensationTable::KeyRange& range);

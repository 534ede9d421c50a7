// Tables of how a panel is corrected: a temperature, a backlight or a brightness leads to a strength of each colour. Between
// two keys it is a line. A table may have rows for another figure, of which one is chosen at a time.
#pragma once
#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "display/colour/matrix_handler.h"

using Gains = std::array<u32, 3>;  // 16.16

class CompensationTable {
 public:
  struct Entry {
    s32 key;
    Gains gains;
  };
  struct Range {  // that keys and what they lead to may have
    s32 lowest_key, highest_key;
    s32 lowest_value = -(2 << 16), highest_value = 2 << 16;
    u32 scale = 0x1'0000;
  };
  static constexpr u32 kMostEntries = 20, kMostRows = 1000;  // from the host

  // Whoever describes a table gives at least one entry, and in the order of their keys. Two of the same key are a step.
  static bool is_table(std::span<const Entry> entries) {
    return !entries.empty() && std::ranges::is_sorted(entries, {}, &Entry::key);
  }

  explicit CompensationTable(std::span<const Entry> entries);
  CompensationTable(std::span<const Entry> entries, const Range& range);
  CompensationTable(std::span<const Entry> entries, u32 rows, const Range& range);  // all rows the same

  void set_grid_row(u32 row, s32 key, std::span<const Entry> entries);  // their keys count for all rows
  bool select_row(s32 key);                                             // whether that is a change

  u32 rows() const { return static_cast<u32>(row_keys_.size()); }
  u32 entry_count() const { return static_cast<u32>(keys_.size()); }
  std::span<const s32> keys() const { return keys_; }
  s32 row_key(u32 row) const { return row_keys_[row]; }
  Entry entry(u32 index) const;  // of the row that has been chosen
  Entry cell(u32 row, u32 index) const { return {keys_[index], gains_[row * entry_count() + index]}; }
  const Range& range() const { return range_; }

  Gains lookup_interpolated(s32 key) const;

  // Gains are measured in light of the panel, which a colour matrix changes; the brightest colour stays at 1.0.
  void normalize_by_matrix(const GXV::MatrixHandler& matrix);

 private:
  struct Place {  // between two keys
    u32 index;
    float fraction;
  };
  static Place find_interval(std::span<const s32> keys, s32 key);
  void save_values() { measured_ = gains_; }

  std::vector<s32> keys_, row_keys_;
  std::vector<Gains> gains_;     // row by row
  std::vector<Gains> measured_;  // before they were normalised; empty: they were not
  Range range_;
  Place row_{};
  s32 row_key_ = 0;
};

// Of a table that the host brings, in a record with room for the most entries that there may be. Empty, null: it is none.
using HostEntries = std::span<const CompensationTable::Entry, CompensationTable::kMostEntries>;
std::span<const CompensationTable::Entry> used_entries(HostEntries entries, u32 count);
std::unique_ptr<CompensationTable> make_table_from_entries(
    HostEntries entries, u32 count, const std::optional<CompensationTable::Range>& range = {});
std::unique_ptr<CompensationTable> make_grid_table(HostEntries entries, u32 count, s32 row_key, u32 rows,
                                                   const CompensationTable::Range& range);

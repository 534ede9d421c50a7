#include "display/compensation/table.h"

#include <algorithm>
#include <utility>

CompensationTable::CompensationTable(std::span<const Entry> entries)
    : CompensationTable(entries, {entries.front().key, entries.back().key}) {}

CompensationTable::CompensationTable(std::span<const Entry> entries, const KeyRange& range)
    : CompensationTable(entries, 1, range) {
  row_keys_.clear();
}

CompensationTable::CompensationTable(std::span<const Entry> entries, u32 rows, const KeyRange& range)
    : keys_(entries.size()), row_keys_(rows), gains_(rows * entries.size()), range_(range) {
  for (u32 row = 0; row < rows; ++row) set_grid_row(row, 0, entries);
}

void CompensationTable::set_grid_row(u32 row, s32 key, std::span<const Entry> entries) {
  row_keys_[row] = key;
  for (u32 i = 0; i < entries.size(); ++i) {
    keys_[i] = entries[i].key;
    const std::size_t index = row * entries.size() + i;
    gains_[index] = entries[i].gains;
    if (!measured_.empty()) measured_[index] = entries[i].gains;
  }
  // The index of the selected row may have changed.
  if (rows() > 1) row_ = find_interval(row_keys_, row_key_);
}

CompensationTable::Position CompensationTable::find_interval(std::span<const s32> keys, s32 key) {
  if (key <= keys.front()) return {};
  const auto next = std::find_if(keys.begin() + 1, keys.end(), [=](s32 each) { return each >= key; });
  const u32 index = static_cast<u32>(next - keys.begin());
  if (next == keys.end()) return {index - 1, 0};
  const float fraction = static_cast<float>(s64{key} - next[-1]) / static_cast<float>(s64{*next} - next[-1]);
  return fraction >= 1 ? Position{index, fraction - 1} : Position{index - 1, fraction};
}

bool CompensationTable::select_row(s32 key) {
  if (rows() < 2 || key == row_key_) return false;
  row_key_ = key;
  row_ = find_interval(row_keys_, key);
  return true;
}

CompensationTable::Entry CompensationTable::entry(u32 index) const {
  const u32 column = std::min(index, entry_count() - 1);
  const ColourGains* const here = &gains_[row_.index * entry_count() + column];
  Entry entry{keys_[column], *here};
  if (row_.fraction != 0)
    for (u32 i = 0; i < 3; ++i) {
      const float step = static_cast<float>(static_cast<s32>(here[entry_count()][i] - (*here)[i]));
      entry.gains[i] =
          static_cast<u32>(static_cast<s32>(row_.fraction * step + static_cast<float>((*here)[i])));
    }
  return entry;
}

ColourGains CompensationTable::lookup_interpolated(s32 key) const {
  const auto [index, fraction] = find_interval(keys_, key);
  ColourGains gains = entry(index).gains;
  if (fraction == 0) return gains;
  const ColourGains next = entry(index + 1).gains;
  for (u32 i = 0; i < 3; ++i) {
    const float step = static_cast<float>(static_cast<s32>(next[i] - gains[i]));
    const double value = static_cast<double>(fraction * step + static_cast<float>(gains[i])) + 0.5;
    gains[i] = static_cast<u32>(std::clamp(value, 0.0, double{~0u}));
  }
  return gains;
}

void CompensationTable::normalize_by_matrix(const GXV::MatrixHandler& matrix) {
  if (measured_.empty())
    save_values();
  else
    gains_ = measured_;
  const MatrixRecord record = matrix.get();
  const bool is_active = matrix.is_active();
  const auto coefficient = [&](u32 row, u32 column) { return record[3 + 3 * row + column]; };
  for (ColourGains& gains : gains_) {
    std::array<s64, 3> light{};
    for (u32 row = 0; row < 3; ++row) {
      light[row] = s64{gains[row]} << 16;
      if (!is_active) continue;
      s64 sum = 0, strength = 0;
      for (u32 i = 0; i < 3; ++i) {
        sum += fixed_mul_32_32(coefficient(row, i), s64{gains[i]} << 16);
        strength += coefficient(row, i);
      }
      light[row] = fixed_div_32_32(sum, strength);
    }
    const s64 most = std::max(s64{0}, *std::ranges::max_element(light));
    for (u32 i = 0; i < 3; ++i) gains[i] = static_cast<u32>(fixed_div_32_32(light[i], most) >> 16);
  }
}

std::span<const CompensationTable::Entry> used_entries(HostTableEntries entries, u32 count) {
  if (count > entries.size() || !CompensationTable::is_valid_table(entries.first(count))) return {};
  return entries.first(count);
}

std::unique_ptr<CompensationTable> make_table_from_entries(
    HostTableEntries entries, u32 count, const std::optional<CompensationTable::KeyRange>& range) {
  constexpr u32 kMin = 2;
  const auto table = used_entries(entries, count);
  if (table.size() < kMin) return nullptr;
  return range ? std::make_unique<CompensationTable>(table, *range)
               : std::make_unique<CompensationTable>(table);
}

std::unique_ptr<CompensationTable> make_grid_table(HostTableEntries entries, u32 count, s32 row_key, u32 rows,
                                                   const CompensationTable::KeyRange& range) {
  const auto first_row = used_entries(entries, count);
  if (first_row.empty() || rows < 1 || rows > CompensationTable::kMaxRows) return nullptr;
  auto table = std::make_unique<CompensationTable>(first_row, rows, range);
  table->set_grid_row(0, row_key, first_row);
  return table;
}

#include <algorithm>
#include <cstring>

#include "display/colour/fixed_point.h"
#include "display/compensation/compensator.h"
#include "display/library/log.h"

namespace {
using Words = std::span<const u32>;
using TablePointer = std::unique_ptr<CompensationTable>;
using TableEntry = CompensationTable::Entry;

// Accepts both byte orders. The version shows which one is used.
std::vector<u32> to_native_words(std::span<const u8> data) {
  std::vector<u32> words(data.size() / sizeof(u32));
  std::memcpy(words.data(), data.data(), words.size() * sizeof(u32));
  if ((words[0] & 0xFFFF) == 0)
    std::ranges::transform(words, words.begin(), [](u32 word) { return __builtin_bswap32(word); });
  return words;
}

u32 fixed_2_30_to_16_16(u32 value) {
  return static_cast<u32>((s64{static_cast<s32>(value)} + (1 << 13)) >> 14);
}
ColourGains read_fixed_2_30_gains(Words words) {
  return {fixed_2_30_to_16_16(words[0]), fixed_2_30_to_16_16(words[1]), fixed_2_30_to_16_16(words[2])};
}

TablePointer make_table(std::span<const TableEntry> entries) {
  return CompensationTable::is_valid_table(entries) ? std::make_unique<CompensationTable>(entries) : nullptr;
}

TablePointer read_gains(Words words) {
  if (words.size() < 4 || words.size() % 4) return nullptr;
  std::vector<TableEntry> entries;
  for (; !words.empty(); words = words.subspan(4))
    entries.push_back({static_cast<s32>(words[0]), {words[1], words[2], words[3]}});
  return make_table(entries);
}

TablePointer read_one_value_per_entry(Words words) {
  if (words.empty() || words.size() % 2) return nullptr;
  std::vector<TableEntry> entries;
  for (; !words.empty(); words = words.subspan(2))
    entries.push_back({static_cast<s32>(words[0]), {words[1], 0, 0}});
  return make_table(entries);
}

constexpr u32 kRangeWordCount = 6;
CompensationTable::KeyRange read_range(Words words) {
  const auto at = [&](u32 i) { return static_cast<s32>(words[i]); };
  return {at(0), at(1), at(4), at(3), words[2]};
}

TablePointer read_gains_with_key_range(Words words) {
  if (words.size() < kRangeWordCount + 4 || (words.size() - kRangeWordCount) % 4) return nullptr;
  const CompensationTable::KeyRange range = read_range(words);
  std::vector<TableEntry> entries;
  for (words = words.subspan(kRangeWordCount); !words.empty(); words = words.subspan(4))
    entries.push_back({static_cast<s32>(words[0]), read_fixed_2_30_gains(words.subspan(1))});
  return CompensationTable::is_valid_table(entries) ? std::make_unique<CompensationTable>(entries, range)
                                                    : nullptr;
}

TablePointer read_grid(Words words) {
  constexpr u32 kHeader = kRangeWordCount + 2;
  if (words.size() < 13) return nullptr;
  const u64 rows = words[6], columns = words[7];
  if (!columns || !rows || rows > words.size() || columns > words.size() ||
      words.size() != kHeader + columns + rows + 3 * rows * columns)
    return nullptr;
  std::vector<TableEntry> entries(columns);
  for (u32 i = 0; i < columns; ++i) entries[i].key = static_cast<s32>(words[kHeader + i]);
  if (!CompensationTable::is_valid_table(entries)) return nullptr;
  auto table = std::make_unique<CompensationTable>(entries, static_cast<u32>(rows), read_range(words));
  words = words.subspan(kHeader + columns);
  for (u32 row = 0; row < rows; ++row, words = words.subspan(1 + 3 * columns)) {
    for (u32 i = 0; i < columns; ++i) entries[i].gains = read_fixed_2_30_gains(words.subspan(1 + 3 * i));
    table->set_grid_row(row, static_cast<s32>(words[0]), entries);
  }
  return table;
}
}  // namespace

TablePointer TableCompensator::new_from_data(std::span<const u8> data,
                                             std::span<const TableVersion> versions) {
  constexpr u32 kMin = 20;
  if (data.size() < kMin || data.size() % sizeof(u32)) return nullptr;
  const std::vector<u32> words = to_native_words(data);
  const auto found = std::ranges::find(versions, words[0], &TableVersion::version);
  if (found == versions.end()) return nullptr;
  const Words content = Words(words).subspan(1);
  switch (found->format) {
    case TableFormat::gains: return read_gains(content);
    case TableFormat::gains_with_key_range: return read_gains_with_key_range(content);
    case TableFormat::grid: return read_grid(content);
    case TableFormat::one_value_per_entry: return read_one_value_per_entry(content);
  }
  log_error("GXV %s: Unsupported temperature format\n", __func__);
  return nullptr;
}

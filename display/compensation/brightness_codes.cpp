#include "display/compensation/brightness_codes.h"

#include <algorithm>

#include "display/library/log.h"

namespace {
constexpr s32 kMaxBrightnessCode = 1023;
constexpr TableVersion kTableVersions[] = {{1, TableFormat::one_value_per_entry}};
using TableEntry = CompensationTable::Entry;

std::unique_ptr<CompensationTable> line(u32 darkest, u32 brightest) {
  return std::make_unique<CompensationTable>(
      std::array{TableEntry{0, {darkest, 0, 0}}, TableEntry{kMaxBrightnessCode, {brightest, 0, 0}}});
}
}  // namespace

DBSRCompensator::DBSRCompensator(GXV::PipeServices& pipe) : TableCompensator(pipe) {
  constexpr u32 kDefault = 236;
  table_ = line(kDefault, kDefault);
}

void DBSRCompensator::load() {
  if (auto table = new_from_data(pipe_.read_host_product_property("dbsr-lut"), kTableVersions))
    table_ = std::move(table);
}

u16 DBSRCompensator::value() const {
  constexpr u16 kDisabled = 236;
  return is_enabled() ? static_cast<u16>(table_->lookup_interpolated(code_)[0]) : kDisabled;
}

void DBSRCompensator::set_code(u16 code) {
  is_configured_ = true;
  if (std::exchange(code_, code) != code) notify(&CompensatorClient::reconfigure);
}

GXVStatus DBSRCompensator::get_record(DBSRRecord& record) {
  record = {.version = 1, .count = static_cast<u16>(table_->entry_count()), .current_code = code_};
  for (u32 i = 0; i < std::min(table_->entry_count(), CompensationTable::kMaxEntries); ++i)
    record.pairs[i] = {static_cast<u32>(table_->entry(i).key), table_->entry(i).gains[0]};
  return GXV_OK;
}

GXVStatus DBSRCompensator::set_record(const DBSRRecord& record) {
  if (record.version != 1) {
    log_error("GXV %s: unsupported struct version: %u\n", "set", record.version);
    return GXV_ERROR;
  }
  std::array<TableEntry, CompensationTable::kMaxEntries> entries;
  std::ranges::transform(record.pairs, entries.begin(), [](const DBSRRecord::CodeValuePair& pair) {
    return TableEntry{static_cast<s32>(pair.code), {pair.value, 0, 0}};
  });
  if (auto table = make_table_from_entries(entries, record.count))
    table_ = std::move(table);
  else
    log_error("GXV %s Warning: couldn't allocate new DBSR LUT\n", "set");
  notify(&CompensatorClient::reconfigure);
  return GXV_OK;
}

namespace {
std::unique_ptr<CompensationTable> default_voltage_table() {
  constexpr u32 kDark = 17, kBright = 10;
  return line(kDark, kBright);
}

// The factory's table contains either voltages or numbers from 1 to 4, which stand for the panel's four voltages in
// `levels`. Replaces the numbers by these voltages. Returns null if the table has too many entries.
std::unique_ptr<CompensationTable> convert_to_voltages(std::unique_ptr<CompensationTable> table,
                                                       const std::array<u32, 4>& levels) {
  std::array<TableEntry, CompensationTable::kMaxEntries> entries;
  const u32 count = table->entry_count();
  if (count > entries.size()) return nullptr;
  for (u32 i = 0; i < count; ++i) {
    entries[i] = table->entry(i);
    u32& level = entries[i].gains[0];
    if (level - 1 >= levels.size()) return table;  // the table already contains voltages
    level = levels[level - 1];
  }
  return make_table_from_entries(entries, count);
}
}  // namespace

DBVVPCompensator::DBVVPCompensator(GXV::PipeServices& pipe) : TableCompensator(pipe) {
  table_ = default_voltage_table();
}

void DBVVPCompensator::load() {
  constexpr const char* kTable = "dbv-vp-lut";
  constexpr const char* kLevels[] = {"dbv-vph", "dbv-vpm", "dbv-vpl", "dbv-vpdig"};
  std::array<u32, 4> levels{};
  bool has_levels = true;
  for (u32 i = 0; i < levels.size(); ++i) {
    const std::vector<u8> level = pipe_.read_host_display_property(kLevels[i]);
    has_levels = has_levels && !level.empty();
    if (!level.empty()) levels[i] = level[0];
    if (i == 3 && !level.empty()) digital_value_ = level[0];
  }
  auto table = new_from_data(pipe_.read_host_display_property(kTable), kTableVersions);
  if (table && has_levels) table = convert_to_voltages(std::move(table), levels);
  if (!table)
    log_error("GXV: GXV %s: Could not find table '%s' in registry. Using default table.\n",
              "setup_panel_table", kTable);
  table_ = table ? std::move(table) : default_voltage_table();
}

u16 DBVVPCompensator::value() const {
  return is_dimmed_digitally_ && digital_value_ ? *digital_value_
                                                : static_cast<u16>(table_->lookup_interpolated(code_)[0]);
}

void DBVVPCompensator::set_code(u16 code, bool is_dimmed_digitally) {
  is_configured_ = true;
  if (code == code_ && is_dimmed_digitally == is_dimmed_digitally_) return;
  code_ = code;
  is_dimmed_digitally_ = is_dimmed_digitally;
  if (is_enabled()) notify(&CompensatorClient::reconfigure);
}

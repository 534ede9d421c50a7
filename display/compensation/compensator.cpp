#include "display/compensation/compensator.h"

#include "display/library/log.h"

namespace {
constexpr u32 kFixedPointOne = 0x1'0000;
using Entry = CompensationTable::Entry;
}  // namespace

std::unique_ptr<CompensationTable> TableCompensator::default_table() {
  constexpr Entry kUnchanged[] = {{0, {kFixedPointOne, kFixedPointOne, kFixedPointOne}},
                                  {0xFFF'0000, {kFixedPointOne, kFixedPointOne, kFixedPointOne}}};
  return std::make_unique<CompensationTable>(kUnchanged);
}

bool TableCompensator::setup_table(const char* name, std::span<const TableVersion> versions) {
  table_ = new_from_data(pipe_.read_host_product_property(name), versions);
  if (table_) return true;
  log_error("GXV %s: Could not find table '%s' in registry. Using default table.\n", __func__, name);
  table_ = default_table();
  return false;
}

void TableCompensator::attach(CompensatorClient& client) {
  clients_.push_back(&client);
  client.reconfigure();
}

void TableCompensator::remove_client(CompensatorClient& client) { std::erase(clients_, &client); }

void TableCompensator::notify(void (CompensatorClient::*change)()) {
  for (CompensatorClient* const client : clients_) (client->*change)();
}

void TableCompensator::set_enabled(bool on) {
  if (std::exchange(is_enabled_, on) != on) notify(&CompensatorClient::reconfigure);
}

void TableCompensator::use_test_table(bool on) {
  uses_test_table_ = on;
  notify(&CompensatorClient::reconfigure);
}

const CompensationTable& TemperatureCompensator::table_for_test() const {
  constexpr Entry kColours[] = {{0, {0, kFixedPointOne, kFixedPointOne}},
                                {16 << 16, {kFixedPointOne, kFixedPointOne, 0}},
                                {48 << 16, {0, 0, kFixedPointOne}},
                                {0x3F'C000, {kFixedPointOne, 0, 0}}};
  static const CompensationTable table(kColours);
  return table;
}

bool TemperatureCompensator::load() {
  constexpr TableVersion kVersions[] = {
      {1, TableFormat::gains}, {2, TableFormat::gains_with_key_range}, {3, TableFormat::grid}};
  const bool is_measured = setup_table("display-temp-compensation", kVersions);
  prepare_new_table();
  on_table_changed();
  return is_measured;
}

void TemperatureCompensator::read_temperature() {
  if (has_read_temperature_) return;
  const std::optional<s32> degrees = pipe_.read_temperature();
  if (!degrees) return;
  set_temperature(*degrees);
  has_read_temperature_ = true;
}

void TemperatureCompensator::replace(std::unique_ptr<CompensationTable> table) {
  table_ = std::move(table);
  prepare_new_table();
}

void TemperatureCompensator::prepare_new_table() {
  table_->select_row(static_cast<s32>(row_key_));
  normalize_table();
}

void TemperatureCompensator::update(u32 row_key) {
  if (!row_key) return;
  row_key_ = row_key;
  if (table_->select_row(static_cast<s32>(row_key))) on_table_changed();
}

void TemperatureCompensator::matrix_changed(u32) {
  normalize_table();
  on_table_changed();
}

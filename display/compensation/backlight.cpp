#include "display/compensation/backlight.h"

#include <algorithm>

const CompensationTable& BacklightCompensator::table_for_test() const {
  constexpr u32 kOne = 0x1'0000;
  constexpr CompensationTable::Entry kColours[] = {{46 << 16, {0, 0, kOne}}, {598 << 16, {kOne, kOne, kOne}}};
  static const CompensationTable table(kColours);
  return table;
}

void BacklightCompensator::changed() {
  if (is_enabled()) notify(&CompensatorClient::refresh);
}

void BacklightCompensator::update(u32 value) {
  if (!value) return;
  value_ = value;
  is_configured_ = true;
  changed();
}

void BacklightCompensator::set_factor(u32 factor) {
  if (!factor) return;
  factor_ = factor;
  changed();
}

bool BacklightCompensator::load() {
  constexpr TableVersion kVersions[] = {{1, TableFormat::gains}};
  is_measured_ = setup_table("display-backlight-compensation-v1", kVersions);
  notify(&CompensatorClient::reconfigure);
  return is_measured_;
}

s32 BacklightCompensator::key() const {
  const std::span keys = table().keys();
  const s32 wanted = static_cast<s32>(s64{static_cast<s32>(value_)} * static_cast<s32>(factor_) >> 16);
  return std::clamp(wanted, keys.front(), keys.back());
}

GXVStatus BacklightCompensator::get_record(BacklightCompRecord& record) {
  record = {.version = 1,
            .count = table().entry_count(),
            .is_active = is_active() && is_measured_,
            .key = key(),
            .gains = lookup()};
  for (u32 i = 0; i < std::min(record.count, CompensationTable::kMaxEntries); ++i)
    record.entries[i] = table().entry(i);
  return GXV_OK;
}

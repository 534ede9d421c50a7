#include "display/compensation/temperature_feed.h"

#include <algorithm>
#include <cstdlib>

#include "display/library/log.h"

namespace {
constexpr u32 kTemperatureCellCount = TempComp2DRecord::kCellsPerSide * TempComp2DRecord::kCellsPerSide;
s32 to_fixed_point(float degrees) { return static_cast<s32>(degrees * 65536); }
}  // namespace

std::optional<float> DeviceThermometer::read() {
  const std::optional<s32> degrees = pipe_.read_temperature();
  return degrees ? std::optional(static_cast<float>(*degrees) / 65536) : std::nullopt;
}

void TemperatureFeed::start(Mode measured) {
  measured_ = measured;
  GXV::PropertyOwner& owner = *this;
  is_disabled_.emplace(pipe_.properties, owner, false);
  select_mode();
}

GXVStatus TemperatureFeed::on_property_changed(GXV::RuntimeProperty, bool) {
  select_mode();
  return GXV_OK;
}

void TemperatureFeed::select_mode() {
  constexpr const char* kNames[] = {nullptr, "0D", "2D", "both 0D and 2D"};
  mode_ = *is_disabled_ ? kOff : measured_;
  if (mode_ != kOff) log_error("GXV: TempMonitorHandler: using %s\n", kNames[mode_]);
  log_error("GXV: TempMonitorHandler: state is %u\n", u32{mode_});
}

void TemperatureFeed::step() {
  constexpr u32 kCallsToGrid = 6;
  if (mode_ == kOff) return;
  const std::optional<float> degrees =
      mode_ == kPanelParts || is_fixed_ ? kTypicalTemperature : thermometer_.read();
  if (!degrees) return;
  if (mode_ != kWholePanel && ++calls_ == kCallsToGrid) {
    calls_ = 0;
    send_grid();
    thermometer_.acknowledge_grid();
  }
  if (mode_ != kPanelParts) static_cast<void>(send_temperature(degrees));
}

GXVStatus TemperatureFeed::send_temperature(std::optional<float> degrees) {
  if (is_fixed_)
    degrees = kTypicalTemperature;
  else if (!degrees)
    degrees = thermometer_.read();
  if (!degrees) return GXV_ERROR;
  const s32 temperature = to_fixed_point(*degrees);
  if (last_sent_ && std::abs(temperature - *last_sent_) < kMinTemperatureChange) return GXV_OK;
  last_sent_ = temperature;
  TempCompRecord record{.version = 2, .parts = kHasTemperatures};
  record.plain.temperatures[0] = record.plain.temperatures[1] = temperature;
  return whole_.set_record(record, {});
}

void TemperatureFeed::send_grid() {
  auto record = std::make_unique<TempComp2DRecord>();
  if (is_fixed_)
    std::ranges::fill_n(&record->temperatures[0][0], kTemperatureCellCount,
                        to_fixed_point(kTypicalTemperature));
  else if (!thermometer_.read_grid(*record))
    return;
  record->version = 1;
  record->parts |= kHasTemperatures;
  const auto differs = [&](u32 i) {
    const s32 before = (&last_sent_grid_->temperatures[0][0])[i], now = (&record->temperatures[0][0])[i];
    return std::abs(now - before) >= kMinTemperatureChange;
  };
  u32 same = 0;
  while (last_sent_grid_ && same < kTemperatureCellCount && !differs(same)) ++same;
  if (same == kTemperatureCellCount) return;
  static_cast<void>(parts_.set_record(*record));
  last_sent_grid_ = std::move(record);
}

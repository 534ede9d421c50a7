#include "display/pipeline/panel/panel_temperature.h"

#include <numeric>

#include "display/link/link.h"

namespace GXV {

s32 PanelTemperature::average(const Readings& degrees) {
  return static_cast<s32>(std::accumulate(degrees.begin(), degrees.end(), s64{0}) / 4);
}

void PanelTemperature::did_boot(KSQ_workloop& workloop) {
  next_reading_.init<&PanelTemperature::step>(*this, workloop);
  panel_.temperatures.attach(part_changes_);
  panel_.temperature.attach(whole_changes_);
}

void PanelTemperature::on_panel_part_temperatures_changed() {
  burn_in_.attach_temperature_2d(panel_.temperatures.is_active() ? &panel_.temperatures : nullptr);
}
void PanelTemperature::on_panel_temperature_changed() {
  burn_in_.attach_temperature_1d(panel_.temperature.is_configured() ? this : nullptr);
}

GXVStatus PanelTemperature::set_panel_temperatures(const Readings& degrees) {
  panel_settings_.set_temperature(average(degrees));
  leakage_.set_temperature(average(degrees));
  panel_.temperature.set_region_temperatures(degrees);
  return GXV_OK;
}

// Starts the thermometer if the configuration contains a valid mode for it.
void PanelTemperature::start_temperature_updates() {
  static_cast<void>(panel_.refresh_temperature_services());
  const u32 known = pipe_.read_node_u32("temperature-feed", TemperatureFeed::kOff);
  if (known == TemperatureFeed::kOff || known > TemperatureFeed::kWholePanelAndParts || feed_.is_started())
    return;
  feed_.start(TemperatureFeed::Mode{known});
  next_reading_.arm(TemperatureFeed::kPeriod);
}

// Asks the host for the temperature and schedules the next request. The host must not be woken for this, so the
// requests stop while it is asleep.
void PanelTemperature::step() {
  if (!link_resumed) return;
  feed_.step();
  next_reading_.arm(TemperatureFeed::kPeriod);
}
void PanelTemperature::on_host_awake() {
  if (feed_.is_started()) next_reading_.arm(TemperatureFeed::kPeriod);
}

}  // namespace GXV

// Distributes the temperature of the panel to the functions that depend on it. The temperature is set by the host or
// read from a thermometer of the device.
#pragma once
#include "display/blocks/swmpr.h"
#include "display/burnin/block.h"
#include "display/compensation/lateral_leakage.h"
#include "display/compensation/panel_compensation.h"
#include "display/compensation/temperature_feed.h"
#include "display/library/event_monitor.h"

namespace GXV {

class PanelTemperature final : PanelTemperatures {
 public:
  // Temperatures of the four quarters of the panel, in degrees (16.16).
  using Readings = TemperatureCompensator1D::Temperatures;
  static s32 average(const Readings& degrees);

  PanelTemperature(PipeServices& pipe, PanelCompensation& panel, UPBlock_BICS_v4& burn_in,
                   LateralLeakageHandler& leakage, UPBlock_SWMPR& panel_settings)
      : pipe_(pipe), panel_(panel), burn_in_(burn_in), leakage_(leakage), panel_settings_(panel_settings) {}

  void did_boot(KSQ_workloop& workloop);
  void start_temperature_updates();  // called when the host's driver has started
  void on_host_awake();              // resumes reading the temperature, which requires the host
  GXVStatus set_panel_temperatures(const Readings& degrees);

 private:
  void step();

  // Pass a changed temperature to the calculation of the panel's wear, because a warm panel wears faster. This happens
  // even if the correction of colours by temperature is disabled.
  void on_panel_part_temperatures_changed();
  void on_panel_temperature_changed();
  std::span<const u32> axis(u32) const override { return {}; }
  s32 cell_temperature(u32, u32) const override { return panel_.temperature.average_temperature(); }

  PipeServices& pipe_;
  PanelCompensation& panel_;
  UPBlock_BICS_v4& burn_in_;
  LateralLeakageHandler& leakage_;
  UPBlock_SWMPR& panel_settings_;
  CompensatorClientAdapter<PanelTemperature, &PanelTemperature::on_panel_part_temperatures_changed>
      part_changes_{*this};
  CompensatorClientAdapter<PanelTemperature, &PanelTemperature::on_panel_temperature_changed> whole_changes_{
      *this};
  DeviceThermometer thermometer_{pipe_};
  TemperatureFeed feed_{pipe_, thermometer_, panel_.temperature, panel_.temperatures};
  UPEventMonitor next_reading_;
};

}  // namespace GXV

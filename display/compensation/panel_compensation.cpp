#include "display/compensation/panel_compensation.h"

#include "display/library/log.h"

PanelCompensation::PanelCompensation(GXV::PipeServices& pipe, GXV::MatrixHandler& primary_matrix)
    : temperature(pipe, primary_matrix),
      temperatures(pipe, primary_matrix),
      backlight(pipe),
      uniformity(pipe),
      pipe_(pipe),
      has_temperature_(pipe.properties, *this, true),
      has_backlight_(pipe.properties, *this, true),
      has_temperatures_too_(pipe.properties, *this, false),
      has_temperatures_(pipe.properties, *this, false),
      has_uniformity_(pipe.properties, *this, false) {}

void PanelCompensation::did_boot() {
  constexpr u32 kByParts = 2;  // value of the property if the parts of the panel are compensated separately
  const bool is_by_parts = pipe_.read_node_u32("temperature-compensation", 0) == kByParts;
  has_temperature_.reset(!is_by_parts);
  has_temperatures_.reset(is_by_parts);
  has_temperatures_too_.reset(is_by_parts);
  temperature.set_enabled(!is_by_parts);
  temperatures.set_enabled(is_by_parts);
  temperature.load();
  temperatures.load();
  backlight.load();

  auto& records = pipe_.block_data;
  using Compensator1D = TemperatureCompensator1D;
  records.add<&UniformityCompensator::get_record, &UniformityCompensator::set_record>(
      19, uniformity, {0, 1},
      {.version = UniformityGridRecord::kVersion,
       .address = offsetof(UniformityGridRecord, grid),
       .size = offsetof(UniformityGridRecord, grid_size)});
  records.add<&BacklightCompensator::get_record>(6, backlight);
  records.add<&TemperatureCompensator2D::get_record, &TemperatureCompensator2D::set_record>(1, temperatures);
  records.add<&Compensator1D::get_record, &Compensator1D::set_record>(0, temperature, {0, 1});
}

GXVStatus PanelCompensation::refresh_temperature_services() {
  temperature.read_temperature();
  temperatures.read_temperature();
  return GXV_OK;
}
GXVStatus PanelCompensation::refresh_brightness_service() {
  static_cast<void>(backlight.load());
  return GXV_OK;
}

void PanelCompensation::set_level(u32 nits) {
  for (TableCompensator* const each :
       {static_cast<TableCompensator*>(&temperature), static_cast<TableCompensator*>(&temperatures),
        static_cast<TableCompensator*>(&backlight)})
    each->update(nits);
}

GXVStatus PanelCompensation::on_property_changed(Id id, bool) {
  switch (id) {
    case Id::temperatureCompensationEnable: temperature.set_enabled(has_temperature_); break;
    case Id::brightnessCompensationEnable: backlight.set_enabled(has_backlight_); break;
    case Id::enable2DUniformityCorrection:
      log_error("GXV UPPipe: using property %s, which is deprecated\n", GXV::getRuntimePropertyName(id));
      return pipe_.properties.set(Id::enable2DTemperatureCorrection, has_temperatures_too_);
    case Id::enable2DTemperatureCorrection: temperatures.set_enabled(has_temperatures_); break;
    case Id::uniformity2D: uniformity.set_hardware_active(has_uniformity_); break;
    default: break;
  }
  return GXV_OK;
}

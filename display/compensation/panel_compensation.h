// All that the panel is corrected by, its switches, and its records for the host.
#pragma once
#include "display/compensation/backlight.h"
#include "display/compensation/temperature_1d.h"
#include "display/compensation/temperature_2d.h"
#include "display/compensation/uniformity.h"

class PanelCompensation : GXV::PropertyOwner {
 public:
  PanelCompensation(GXV::PipeServices& pipe, GXV::MatrixHandler& primary_matrix);

  void did_boot();
  void set_level(u32 nits);                  // of the display, 16.16: tables may have a row for it
  GXVStatus refresh_temperature_services();  // the host has a power unit now
  GXVStatus refresh_brightness_service();    // and the product's data

  TemperatureCompensator1D temperature;
  TemperatureCompensator2D temperatures;  // of the panel's parts
  BacklightCompensator backlight;
  UniformityCompensator uniformity;

 private:
  using Id = GXV::RuntimeProperty;
  GXVStatus property_changed(Id id, bool is_new) override;

  GXV::PipeServices& pipe_;
  GXV::Property<Id::temperatureCompensationEnable> has_temperature_;
  GXV::Property<Id::brightnessCompensationEnable> has_backlight_;
  GXV::Property<Id::enable2DUniformityCorrection> has_temperatures_too_;  // an older name
  GXV::Property<Id::enable2DTemperatureCorrection> has_temperatures_;
  GXV::Property<Id::uniformity2D> has_uniformity_;
};

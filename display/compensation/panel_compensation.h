// All corrections of the panel. Contains the properties that switch them on and off, and registers the records through
// which the host accesses their tables.
#pragma once
#include "display/compensation/backlight.h"
#include "display/compensation/temperature_1d.h"
#include "display/compensation/temperature_2d.h"
#include "display/compensation/uniformity.h"

class PanelCompensation : GXV::PropertyOwner {
 public:
  PanelCompensation(GXV::PipeServices& pipe, GXV::MatrixHandler& primary_matrix);

  void did_boot();
  // Sets the brightness of the display (16.16), which selects the row of some tables.
  void set_level(u32 nits);
  // Reads the temperature from the host's power management unit; called when the host provides access to it.
  GXVStatus refresh_temperature_services();
  // Loads the table for the backlight; called when the product data is available.
  GXVStatus refresh_brightness_service();

  TemperatureCompensator1D temperature;
  TemperatureCompensator2D temperatures;  // compensates for the temperatures of the parts of the panel
  BacklightCompensator backlight;
  UniformityCompensator uniformity;

 private:
  using Id = GXV::RuntimeProperty;
  GXVStatus on_property_changed(Id id, bool is_new) override;

  GXV::PipeServices& pipe_;
  GXV::Property<Id::temperatureCompensationEnable> has_temperature_;
  GXV::Property<Id::brightnessCompensationEnable> has_backlight_;
  // Older property with the same effect as enable2DTemperatureCorrection.
  GXV::Property<Id::enable2DUniformityCorrection> has_temperatures_too_;
  GXV::Property<Id::enable2DTemperatureCorrection> has_temperatures_;
  GXV::Property<Id::uniformity2D> has_uniformity_;
};

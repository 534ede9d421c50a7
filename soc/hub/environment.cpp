#include "soc/hub/environment.h"

namespace soc {

Environment::Environment(ChipInterface& chip, const Wrist& wrist, Pins& pins, std::span<TwoWireBus, 2> buses,
                         const Options& options)
    : compass(chip, wrist,
              options.compass == Options::Compass::tld3170 ? Magnetometer::Kind::tld3170
                                                           : Magnetometer::Kind::hscdtd602a),
      bap482(chip, wrist),
      early_bap482(chip, wrist),
      light(chip),
      converter(chip),
      package_temperature(chip),
      radio_temperature(chip),
      pins_(pins) {
  buses[1].connect(0x4A, package_temperature);
  buses[1].connect(0x48, radio_temperature);
  if (options.has_converter) attach_chip(converter, buses[1], 0x49, 78, "converter_ready");
  if (options.has_light_sensor) attach_chip(light, buses[0], 0x29, 39, "light_ready");
  if (options.compass != Options::Compass::none) attach_chip(compass, buses[0], 0x0E, 34, "compass_ready");
  switch (options.pressure) {
    case Options::Pressure::none: break;
    case Options::Pressure::bap482: attach_chip(bap482, buses[0], 0x76, 38, "pressure_ready"); break;
    case Options::Pressure::early_bap482:
      attach_chip(early_bap482, buses[0], 0x76, 38, "pressure_ready");
      break;
  }
}

void Environment::attach_chip(ChipWithFifo& chip, TwoWireBus& bus, u32 address, u32 pin,
                              const char* pin_name) {
  pins_.names[pin] = pin_name;
  chip.data_ready = [this, pin](bool level) { pins_.drive(pin, level); };
  bus.connect(address, chip);
}

}  // namespace soc

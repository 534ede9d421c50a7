// The sensors that measure the surroundings of the wrist. They are connected to the two-wire buses of the always-on
// processor.
#pragma once
#include "soc/hub/bap482.h"
#include "soc/hub/ct836.h"
#include "soc/hub/early_bap482.h"
#include "soc/hub/magnetometer.h"
#include "soc/hub/sn1902036.h"
#include "soc/hub/tmp117.h"
#include "soc/pins.h"

namespace soc {

class Environment {
 public:
  struct Options {  // the chip that is mounted at each place, if any
    enum class Compass { none, hscdtd602a, tld3170 };
    enum class Pressure { none, bap482, early_bap482 };

    Compass compass = Compass::hscdtd602a;
    Pressure pressure = Pressure::bap482;
    bool has_light_sensor = true, has_converter = true;
  };

  Environment(ChipInterface& chip, const Wrist& wrist, Pins& pins, std::span<TwoWireBus, 2> buses,
              const Options& options);

  Magnetometer compass;  // the model that `Options::compass` selects
  Bap482 bap482;
  EarlyBap482 early_bap482;
  Ct836 light;
  Sn1902036 converter;
  Tmp117 package_temperature, radio_temperature;

 private:
  void attach_chip(ChipWithFifo& chip, TwoWireBus& bus, u32 address, u32 pin, const char* pin_name);

  Pins& pins_;
};

}  // namespace soc

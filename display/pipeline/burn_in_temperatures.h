// The panel ages faster where it is warm: the burn-in block hears of its temperatures.
#pragma once
#include "display/burnin/block.h"
#include "display/compensation/temperature_2d.h"

namespace GXV {

class BurnInTemperatures final : CompensatorClient {
 public:
  BurnInTemperatures(TemperatureCompensator2D& panel, UPBlock_BICS_v4& burn_in)
      : panel_(panel), burn_in_(burn_in) {}

  void did_boot() { panel_.attach(*this); }

 private:
  void reconfigure() override { refresh(); }
  void refresh() override { burn_in_.set_temperatures(panel_.is_active() ? &panel_ : nullptr); }

  TemperatureCompensator2D& panel_;
  UPBlock_BICS_v4& burn_in_;
};

}  // namespace GXV

// Model of the light sensor CT836, which is connected by a two-wire bus. One channel measures visible and infrared
// light, the other only infrared light.
#pragma once
#include <array>

#include "hub/sensors/light/lux.h"
#include "soc/chip_with_fifo.h"

namespace soc {

class Ct836 : public ChipWithFifo {
 public:
  // `kCountsPerLux` is the number of counts per lux and integration cycle. `kGainFactors` contains the gain for each
  // gain code.
  static constexpr double kCountsPerLux = 0.1;
  static constexpr std::array<float, 4> kGainFactors{1, 2, 4, 0.125f};

  explicit Ct836(ChipInterface& chip);

  void reset() override;
  std::span<const std::byte> register_contents() const override {
    return std::as_bytes(std::span(registers_));
  }
  LightCalibration calibration() const;  // the calibration that the factory would determine

  double lux = 300, infrared = 40;  // visible and infrared light, in lux; one channel measures their sum

 private:
  u32 read_register(u32 number) override;
  void write_register(u32 number, u32 value) override;
  std::vector<u32> measure(Time now) override;

  std::array<u8, 0x40> registers_{};
  bool has_switched_gain_ = false;
};

}  // namespace soc

// Base class of the inertial sensors, which contain an accelerometer and a gyroscope and measure the movements of the
// wrist. The derived classes define the registers and the format of the FIFO entries.
#pragma once
#include <array>

#include "hub/sensors/inertial/fifo_registers.h"
#include "soc/chip_with_fifo.h"
#include "soc/hub/wrist.h"

namespace soc {

class InertialChip : public ChipWithFifo {
 public:
  double temperature = 25;  // temperature of the chip, in degrees Celsius

  u32 exchange(u32 word, u32 bits) override;

 protected:
  struct Sample {
    s16 temperature;
    std::array<s16, 3> acceleration, rotation;
  };
  struct NewSamples {
    bool acceleration, rotation;
  };

  InertialChip(ChipInterface& chip, const Wrist& wrist, const RegisterLayout& layout, u32 entry_words);

  void restart();  // resets the chip, which does not answer for some time
  void set_power(ImuPower power, ImuDecimation decimation, Time period);
  // `value` contains the number of entries, and whether the FIFO is on.
  void set_watermark_register(u32 value);

  // Returns a sample. The ranges are in g and in degrees a second.
  Sample sample_at(Time now, double acceleration_range, double rotation_range) const;
  NewSamples next();  // returns which sensors have a new sample in this period

  const u32 entry_words_;

 private:
  static constexpr u32 kFifoCapacity = 64;

  const Wrist& wrist_;
  Alarm restart_;
  u32 periods_ = 0;
  u32 acceleration_divisor_ = 1, rotation_divisor_ = 1;
  bool has_rotation_ = false;
};

}  // namespace soc

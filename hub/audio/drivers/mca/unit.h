// Common part of the generators and serial units. The first register switches and resets the unit; the other registers
// can only be written while the unit is off. The unit is on while it has users.
#pragma once
#include "hub/audio/drivers/clocks.h"
#include "hub/audio/failure.h"

namespace mca {
template <typename Configuration>
class Unit : public ConfiguredComponent<Configuration> {
 public:
  constexpr Unit(u32 id, u32 type, const SoCBusHandler& registers, ClockBlockId power)
      : ConfiguredComponent<Configuration>(id, type), registers_(registers), power_(power) {}

 protected:
  enum Register : u32 { kControl = 0, kSettings = 4 };
  static constexpr u32 kEnableBit = 1, kResetBit = 2;

  virtual void write_settings() const = 0;

  bool is_reference_counted() const final { return true; }
  IoStatus set_hardware_powered(bool on) final { return ::enable(power_, on); }
  IoStatus perform_enable(bool on) final {
    registers_.changeRegBits(kControl, kEnableBit, on);
    return IoStatus::ok;
  }
  IoStatus perform_reset() override {
    registers_.changeRegBits(kControl, kResetBit, kResetBit);
    return registers_.pollForValue(kControl, kResetBit, 0);
  }
  IoStatus perform_configure() final {
    if (this->isEnabled()) return log_driver_failure(IoStatus::busy);
    const IoStatus status = perform_enable(false);
    if (status == IoStatus::ok) write_settings();
    return status;
  }

  const SoCBusHandler registers_;

 private:
  const ClockBlockId power_;
};
}  // namespace mca

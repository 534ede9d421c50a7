// Connects register ports to the I2C controller that the firmware drives without a sequencer. It supports only single
// transfers.
#pragma once
#include "hub/buses/scm_controller.h"
#include "hub/buses/two_wire/i2c_controller.h"

class I2CRawController final : public SCMController {
 public:
  constexpr explicit I2CRawController(I2CController& master) : master_(master) {}

  void attachChannel(HMXBusChannel& channel) override;
  void configureBus(HMXBusChannel& channel, const HMXBusSetup* setup) override;
  void applyBusConfig(HMXBusChannel& channel, const scm_channel_config* configuration) override;
  KSQ_status transfer(HMXBusChannel& channel, HMXSequence sequence, std::span<std::byte> result) override;

 private:
  I2CController& master_;
};

// Service "adc": the analog-to-digital converter SN1902036.
#pragma once
#include "hub/buses/periodic_interrupt.h"
#include "hub/sensors/adc/registers.h"
#include "hub/sensors/adc/scheduler.h"

class SN1902036 final : public ADCScheduler {
 public:
  constexpr SN1902036(HMXRegisterPort& port, std::span<VirtualChannel> channels)
      : ADCScheduler(port, channels) {}

  IoStatus init(RunLoop& main) override;
  IoStatus probe(u32& score) override;
  IoStatus start(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setEnabled(bool on) override;
  IoStatus configureRate(u32 interval, u32 latency, u32 mode, u32 secondary_interval) override;
  RegisterList getRegisterList() override;

 private:
  void select_input(const VirtualChannel& channel) override;
  IoStatus configure();
  IoStatus write_thresholds();
  bool drain();
  void restart();

  IOPeriodicIntr conversions_;
  sn1902036::Configuration configuration_{sn1902036::Configuration::kResetValue};  // wanted settings
};

// Assigns the analog-to-digital converter to the channel with the highest priority. The clients of this channel then
// determine the converter's interval.
#pragma once
#include "hub/sensors/adc/channel.h"
#include "hub/sensors/base/port_sensor.h"

class ADCScheduler : public SensorWithRegisterPort<FervonSensor, u16> {
 public:
  struct VirtualChannel {
    u8 input;
    const char* name;
    u32 full_scale;  // in millivolts
    ADCChannel* sensor = nullptr;
    u32 priority = 0;
  };

  void systemReady(RunLoop& main) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;

 protected:
  constexpr ADCScheduler(HMXRegisterPort& port, std::span<VirtualChannel> channels)
      : SensorWithRegisterPort(port, idle_controller_), channels_(channels) {}
  ~ADCScheduler() = default;

  // Sets the input that setEnabled(true) selects.
  virtual void select_input(const VirtualChannel& channel) = 0;
  void notify_clients_of_interval(u32 interval);  // notifies the clients of the current interval

 private:
  IoStatus reschedule();
  VirtualChannel* select_channel();

  const std::span<VirtualChannel> channels_;
  VirtualChannel* selected_ = nullptr;
  ControllerWithClientStorage<SensorController, 1> idle_controller_{*this};
};

// A separate sensor for an input of the analog-to-digital converter. Only one input can be measured at a time: the
// input with the lowest priority number.
#pragma once
#include "hub/sensors/adc/protocol.h"
#include "hub/sensors/base/sensor.h"

class ADCChannel final : public FervonSensor {
 public:
  using IsEnabledCallback = bool (*)();

  constexpr ADCChannel(u32 priority, IsEnabledCallback is_enabled, const char* error_text)
      : FervonSensor(controller_), priority_(priority), is_enabled_(is_enabled), error_text_(error_text) {}

  IoStatus init(RunLoop& main) override;
  IoStatus start(RunLoop&) override { return IoStatus::ok; }
  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;

  u32 roundInterval(u32 interval) override { return interval; }
  IoStatus setEnabled(bool) override { return IoStatus::ok; }
  IoStatus configureRate(u32, u32, u32, u32) override { return IoStatus::ok; }
  IoStatus readRegisters(u32, std::span<std::byte>) override { return IoStatus::unsupported; }
  IoStatus writeRegisters(u32, Bytes) override { return IoStatus::unsupported; }

 private:
  IoStatus get_converter_property(u32 key, Writer& out);

  const u32 priority_;
  const IsEnabledCallback is_enabled_;
  const char* const error_text_;
  ServiceRecord* converter_ = nullptr;
  ControllerWithClientStorage<SensorController, 8> controller_{*this};
};

extern ADCChannel battery_channel, display_channel;

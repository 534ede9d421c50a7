// Driver of the temperature sensor TMP117. The chip measures once for each report, and sleeps in between.
#pragma once
#include "common/fields.h"
#include "hub/sensors/base/port_sensor.h"
#include "hub/sensors/base/sensor.h"

class Tmp117 final : public SensorWithRegisterPort<FervonSensor, u16> {
 public:
  static constexpr u32 kCalibration = 11;  // number of the property that contains the calibration
  struct Calibration {
    u32 version;  // must be 1
    s16 offset;   // subtracted from the measured value, in 1/128 degree
    u16 unused;
  };

  constexpr explicit Tmp117(HMXRegisterPort& port)
      : SensorWithRegisterPort(port, controller_,
                               sizeof(HMX_report_header) + sizeof(HMX_temperature_sample)) {}

  IoStatus probe(u32& score) override;
  IoStatus start(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus getReportDescriptor(Writer& out) override;
  bool matchesUsage(u32 page, u32 usage) override;

  IoStatus setEnabled(bool on) override;
  u32 roundInterval(u32 interval) override;
  IoStatus configureRate(u32 interval, u32 latency, u32 mode, u32 secondary_interval) override;
  IoStatus readChipInterval(u32& interval) override;
  IoStatus readChipState(Writer& out) override;
  RegisterList getRegisterList() override;

 private:
  union Configuration {
    u16 word = 0;
    Field<u16, 1, 1> soft_reset;
    Field<u16, 5, 6> averaging;
    Field<u16, 10, 11> mode;
    Field<u16, 13, 13> ready;
  };

  IoStatus reset();
  IoStatus read_configuration() { return read(kConfiguration, configuration_.word); }
  IoStatus set_mode(u16 mode);
  IoStatus calibrate(Bytes data);
  void read_sample();
  void publish(s16 counts, u64 time);

  enum Register : u32 { kResult = 0x00, kConfiguration = 0x01, kUnlock = 0x04, kDeviceId = 0x0F };
  enum Mode : u16 { kShutdown = 1, kOneShot = 3 };

  ControllerWithClientStorage<SensorController, 8> controller_{*this};
  Configuration configuration_;  // last read or written value
  Calibration calibration_{};
  TimerRunLoopEventSource timer_{};
  bool is_armed_ = false;
};

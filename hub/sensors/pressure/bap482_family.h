// Common part of the drivers for the BAP482 and its early versions. The chip accepts new settings only while it is
// stopped, and stopping may take a while. When it has stopped, the latest request is applied.
#pragma once
#include <array>

#include "hub/buses/periodic_interrupt.h"
#include "hub/sensors/base/port_sensor.h"
#include "hub/sensors/kinds/pressure.h"

class Bap482Family : public SensorWithRegisterPort<Pressure, u8> {
 public:
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setEnabled(bool on) override;
  IoStatus configureRate(u32 interval, u32 latency, u32 mode, u32 secondary_interval) override;
  IoStatus setCalibrationRecord(Bytes record) override;
  IoStatus getChipValue209(u32& value) override {
    value = 24;
    return IoStatus::ok;
  }
  IoStatus getChipValue4(u32& value) override {
    value = 0;
    return IoStatus::ok;
  }

 protected:
  static constexpr const char* kManufacturerName = "Bosch";

  enum State : u32 { kIdle, kRunning, kStopping };
  struct Request {
    u32 interval = 0;  // 0: the chip is stopped
    u32 latency = 0;
    u32 code = 0;  // register code of the interval
  };
  struct SettingsChange {  // a change of the settings, for the crash log
    u64 batch_period, time;
    u32 interval, latency;
    u8 watermark, measurement, unused[2];
    State state;
  };
  static_assert(sizeof(SettingsChange) == 32);

  constexpr Bap482Family(HMXRegisterPort& port, u16 vendor, u16 product)
      : SensorWithRegisterPort(port, controller_), vendor_(vendor), product_(product) {}
  ~Bap482Family() = default;

  // The following functions are implemented for each chip.
  virtual IoStatus wake() = 0;
  // Stops the measurement. If `measurement` is not 0 afterwards, the chip is still running.
  virtual IoStatus stop_measuring(u8& measurement) = 0;
  virtual IoStatus start_measuring(const Request& request) = 0;
  virtual u32 watermark(const Request&) const { return 1; }
  virtual u32 batch_period(const Request& request) const = 0;
  virtual void read_frames() = 0;

  void attach(RunLoop& run_loop);
  void emit_sample(u64 time, s32 temperature, u32 pressure);  // `pressure` in pascal with 6 fractional bits

  static u32 read_24_bits(std::span<const u8, 3> bytes) {
    return bytes[0] | u32{bytes[1]} << 8 | u32{bytes[2]} << 16;
  }

  State state_ = kIdle;
  Request current_;  // settings with which the chip is running
  IOPeriodicIntr frames_;
  std::array<SettingsChange, 10> changes_{};

 private:
  IoStatus configure(const Request& request);
  IoStatus apply(const Request& request);
  void notify_clients_of_change(const Request& request);
  IoStatus apply_pending_request();
  void restart();
  bool try_stop();
  void retry_request();
  bool drain();
  void record_configuration_change(const Request& request);

  const u16 vendor_, product_;
  ControllerWithClientStorage<PressureController, 8> controller_{*this};
  TimerRunLoopEventSource retry_{};
  Request wanted_;
  double offset_ = 0;  // in pascal; subtracted from the measured pressure
  u32 next_change_ = 0;
  u8 measurement_ = 0;  // last value that was read from the chip's measurement register
};

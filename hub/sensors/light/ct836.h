// Driver of the light sensor CT836. It measures regularly while there are clients, and also for a second when the
// wearer may be about to look at the watch.
#pragma once
#include <optional>

#include "hub/buses/periodic_interrupt.h"
#include "hub/sensors/light/ambient_light.h"
#include "hub/sensors/light/crosstalk.h"
#include "hub/sensors/light/light_median.h"
#include "hub/sensors/light/lux.h"

class Ct836 final : public AmbientLight {
 public:
  enum Property : u32 {
    kOneShotMode = 213,
    kStartOneShot = 214,
    kRequestedMode = 215,
    kCrosstalkMode = 232,
    kUnknownSetting4Byte = 234,
    kGain = 235,            // u32: 1, 2 or 4; 0: the chip's lowest gain, which is below 1
    kCorrectedLight = 236,  // value: HMX_light_sample
    kLocalCrosstalk = 237,  // value: LocalCrosstalk
  };
  struct LocalCrosstalk {
    std::array<float, 2> factors;
    u64 time;  // in nanoseconds
  };

  constexpr Ct836(HMXRegisterPort& port, LightCrosstalk* crosstalk) : port_(port), crosstalk_(crosstalk) {}

  IoStatus probe(u32& score) override;
  IoStatus start(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  IoStatus getReportDescriptor(Writer& out) override;

  bool handleData() override;
  u32 currentInterval() override;
  IoStatus applyCalibration(Bytes record) override;
  // Stops the measurement when there are no clients anymore. However, a burst (see wakeHint()) continues, because the
  // client for which it was started has not registered yet.
  IoStatus enable(u32 on) override { return on & 1 || burst_start_ ? IoStatus::ok : request(kOff); }
  IoStatus setInterval(u32 interval) override;
  void applyGain() override {}  // does nothing: the host sets this chip's gain with the property kGain
  void wakeHint() override;
  void computeLux(u64 time, Bytes sample);

 private:
  enum Mode : u8 { kOff = 0, kBurst = 1, kMeasuring = 3 };

  IoStatus read(u32 number, u8& value) { return HMX_register_read(port_, number, writable_bytes_of(value)); }
  IoStatus write(u32 number, u32 value) {
    return HMX_register_write(port_, number, bytes_of(static_cast<u8>(value)));
  }
  IoStatus modify_register(u32 number, u8 clear, u8 set);

  // Returns whether the chip has all requested settings. While it may have other ones, its samples are ignored.
  bool has_requested_settings() const { return samples_.is_armed(); }
  // Returns whether a burst has begun, but not measured a sample yet.
  bool is_burst_starting() const { return sample_time_ < burst_start_; }

  IoStatus request(u8 mode);
  IoStatus write_setting(u32 number, u32 value);
  IoStatus write_all_settings();
  IoStatus complete_change(IoStatus status);
  IoStatus stop_measuring();
  IoStatus start_measuring();
  void restart();
  IoStatus handle_client_interval(Client client, Bytes data);
  IoStatus set_one_shot_mode(bool on);
  IoStatus start_one_shot_measurement();
  IoStatus set_gain(Bytes data);
  IoStatus set_crosstalk_mode(Bytes data, Client client);

  void report();
  void subtract_display_light();
  void end_burst();

  HMXRegisterPort& port_;
  LightCrosstalk* const crosstalk_;
  u8 chip_ = 0;
  LightCalibration calibration_;
  bool is_calibrated_ = false, is_factory_mode_ = false;
  // The requested settings.
  u8 mode_ = kOff;
  bool is_one_shot_mode_ = false;
  u8 gain_register_ = 1;
  u32 interval_ = 0;  // in milliseconds
  // The settings with which the samples in `samples_` were measured.
  u8 sample_gain_register_ = 1, sample_period_code_ = 0;
  u64 burst_start_ = 0;  // 0: no burst, or it has ended
  static constexpr u32 kLocalCorrectionMode = 1;
  u32 crosstalk_mode_ = 0;

  u64 sample_time_ = 0;
  HMX_light_sample light_{0xFFFF'FFFF, 450}, corrected_ = light_;
  u16 last_lux_ = 0;
  LightMedian median_;
  WindowAverage<2, 120> local_crosstalk_;
  std::optional<LocalCrosstalk> new_crosstalk_;

  IOPeriodicIntr samples_;
  RunLoopEventSource has_light_{};
};

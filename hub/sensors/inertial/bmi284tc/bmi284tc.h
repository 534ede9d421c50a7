// Driver of the inertial sensor BMI284TC, the predecessor of the BMI284. Switching its gyroscope off disturbs the
// accelerometer. While the accelerometer is on, the driver therefore waits for a moment, in which a client may request
// the gyroscope again.
#pragma once
#include "hub/sensors/inertial/bmi284/family.h"
#include "hub/sensors/inertial/bmi284tc/merging_state_machine.h"
#include "hub/sensors/inertial/bmi284tc/registers.h"

class Bmi284tc final : public Bmi284Family {
 public:
  constexpr Bmi284tc(HMXRegisterPort& port, ImuAccelPart& accelerometer, ImuGyroPart& gyroscope)
      : Bmi284Family(kModel, port, accelerometer, gyroscope, {}) {}

  IoStatus start(RunLoop& main) override;

  IoStatus readIdentity() override;
  IoStatus setPartEnabled(u32 part, bool on) override;
  IoStatus configureRates(u32 part, u32 interval, u32 latency, u32 mode, u32 secondary_interval) override;
  IoStatus readRegister(u32 number, std::span<std::byte> buffer) override;
  IoStatus writeRegister(u32 number, Bytes data) override;
  void printStatus(u32 section, TaggedWriter& out) override;

 private:
  static const ImuModel kModel;

  const char* model() const override { return "BMI284TC"; }

  // These functions start the chip (boot.cpp).
  IoStatus boot() override;
  IoStatus write_fixed_settings() override;
  void write_register_and_wait(u32 number, u16 value);
  void unlock();
  u16 modify_register(u32 number, u16 mask, u32 value);
  IoStatus restart_and_identify();
  void adjust_trim();
  u64 read_serial_number();
  IoStatus check_trim_words();
  void set_up_temperature_compensation();
  void copy_temperature_coefficients();

  Entry decode(Bytes entry) const override;

  // Members that switch the gyroscope.
  enum GyroscopeState : u32 { kIdle, kRequested, kWaiting, kSwitching };
  void enter_gyroscope_state(u32 state);
  bool has_gyroscope_wait_ended() const;
  IoStatus enable_sensor_part(u32 part, bool on);

  SFMergingStateMachine gyroscope_switch_{{.idle = kIdle, .start = kRequested, .committing = kSwitching}};
  u64 waits_since_ = 0;  // when the gyroscope's switching began to wait, in microseconds; 0: it does not wait

  u32 sample_version_ = 0;
  u64 serial_number_ = 0;
  alignas(64) std::array<std::byte, 1600> program_{};
  alignas(64) std::array<std::byte, 6272> results_{};
};

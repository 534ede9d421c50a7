// Driver of the compass TLD3170TE00. The chip needs some time after each setting and can test its coils. The battery's
// current disturbs the measurement; "batt-adc" measures this current while the host is awake, and the driver corrects
// the disturbance.
#pragma once
#include "hub/sensors/compass/magnetometer.h"

class Tld3170 final : public Magnetometer {
 public:
  enum Command : u32 {
    kTestCoils = 32,
    kTestCoil = 34,        // u8 coil, starting at 1
    kCoilTestResult = 35,  // u8
    kReadCoil = 36,        // u8 coil; returns its setting
    kDriveCoil = 37,       // u8 coil, u8 setting
  };

  constexpr explicit Tld3170(HMXRegisterPort& port) : Magnetometer(port, kModel) {}

  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  IoStatus setEnabled(bool on) override;
  RegisterList getRegisterList() override;

 private:
  static const Model kModel;

  IoStatus write_register_and_wait(u32 number, u32 value);
  IoStatus write_control() override { return write_register_and_wait(compass::kControl, control_.word); }
  IoStatus wake() override;
  IoStatus write_settings() override;
  IoStatus write_initial_settings();
  IoStatus write_final_settings();
  IoStatus initialize();
  IoStatus begin_measuring();
  IoStatus enter_idle(u8 kept_bits);
  void stop_fifo() override { ignore(write(compass::kFifoControl, watermark_ & compass::kWatermarkMask)); }
  void on_mode_changed(u32 interval) override;
  MagneticField correct(MagneticField field, s16 temperature) override;
  void prepare_field_correction() override;
  MagneticField default_coefficients_for_positive_current() const override { return current_.negative; }

  // Functions that correct the samples for the magnetic field that the battery's current causes.
  void subscribe_to_battery(bool on);
  void read_battery_adc_parameters();
  IoStatus set_battery_current(Bytes data);

  // Functions that test the coils (coils.cpp).
  IoStatus test_coils(u8 first, u8 last);
  IoStatus magnetize(u8 first, u8 last);
  void resume_measuring();

  ServiceRecord* battery_ = nullptr;
  bool is_battery_streaming_ = false;
  // Resistance, scale and gain for calculating the battery's current from the measured voltage.
  std::array<float, 3> sense_{};
  float volts_of_count_ = 0;
  float battery_current_ = 0;
  u8 coil_result_ = 0;
  bool has_own_coil_settings_ = false;
};

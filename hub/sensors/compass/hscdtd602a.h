// Driver of the compass HSCDTD602A.
#pragma once
#include <optional>

#include "hub/sensors/compass/magnetometer.h"

class Hscdtd602a final : public Magnetometer {
 public:
  constexpr explicit Hscdtd602a(HMXRegisterPort& port) : Magnetometer(port, kModel) {}

  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus setEnabled(bool on) override;
  IoStatus checkOperatingMode(SensorTestMode from, u32 to, Bytes configuration) override;
  RegisterList getRegisterList() override;

 private:
  enum ChipCompensation : u32 { kByCoefficients = 1, kBuiltIn = 2 };

  static const Model kModel;

  IoStatus wake() override;
  IoStatus write_settings() override;
  IoStatus read_cross_axis_matrix();
  void stop_fifo() override;
  void flush_fifo();
  void on_mode_changed(u32 interval) override;
  MagneticField correct(MagneticField field, s16 temperature) override;
  void on_bad_frame() override;
  void on_good_frame() override { bad_in_a_row_ = 0; }

  std::optional<float> measured_temperature_;  // temperature that the host has measured
  struct {
    u32 is_on = 0;
    MagneticField offset{};
  } host_offset_;
  u32 bad_in_a_row_ = 0;
};

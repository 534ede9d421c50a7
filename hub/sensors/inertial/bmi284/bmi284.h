// Driver of the inertial sensor BMI284 and its variant BMI286.
#pragma once
#include "hub/sensors/inertial/bmi284/family.h"
#include "hub/sensors/inertial/bmi284/registers.h"

class Bmi284 final : public Bmi284Family {
 public:
  constexpr Bmi284(HMXRegisterPort& port, ImuAccelPart& accelerometer, ImuGyroPart& gyroscope)
      : Bmi284Family(kModel, port, accelerometer, gyroscope, {}) {}

  IoStatus start(RunLoop& main) override;

  IoStatus readIdentity() override;
  IoStatus configureRates(u32 part, u32 interval, u32 latency, u32 mode, u32 secondary_interval) override;
  IoStatus runSelfTest(u32 part, SensorTestMode from, u32 to, Bytes configuration) override;
  bool canChangeOperatingMode(u32 part, u32 feature) override;
  void printStatus(u32 section, TaggedWriter& out) override;

 private:
  static const ImuModel kModel;

  const char* model() const override;

  // These functions start the chip (boot.cpp).
  IoStatus boot() override;
  IoStatus write_fixed_settings() override;
  IoStatus check_trim_words();
  u16 read_trim_word(u32 word);
  void wait_for_trim();
  void apply_patch();
  void unlock(std::span<const u16> keys);

  u32 fifo_entry_interval() const override { return fifo_divisor_ * base_interval_; }
  Entry decode(Bytes entry) const override;
  void deliver_entry(const Entry& entry, u64 time, bool is_last) override;

  // Functions that test the chip (tests.cpp).
  IoStatus test_gyroscope();
  IoStatus test_accelerometer();
  std::array<s32, 3> read_acceleration();
  std::array<s32, 3> measure_deflection(u16 test);
  void restart();

  u16 variant_ = 0;
  alignas(64) std::array<std::byte, 1344> program_{};
  alignas(64) std::array<std::byte, 5248> results_{};
};

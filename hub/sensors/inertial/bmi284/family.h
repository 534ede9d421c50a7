// Common part of the drivers for the BMI284 and the BMI284TC: 16-bit registers, identification and start.
#pragma once
#include "hub/sensors/inertial/fifo_imu.h"

class Bmi284Family : public FifoImu {
 public:
  IoStatus probe(u32& score) override;

 protected:
  static constexpr ChipSetting kAccelerometerRanges[] = {{16, 0x100}, {32, 0}};
  static constexpr ChipSetting kGyroscopeRanges[] = {{250, 0x300}, {500, 0x200}, {1000, 0x100}, {2000, 0}};

  using FifoImu::FifoImu;
  ~Bmi284Family() = default;

  virtual const char* model() const = 0;
  virtual IoStatus boot() = 0;
  IoStatus wake(RunLoop& main, std::span<std::byte> program, std::span<std::byte> results);

  // These functions access registers that are not stored in the shadow copy, or that are hidden.
  void write(u32 number, u16 value);
  u16 read(u32 number);
  u16 read_hidden_register(u32 number);  // hidden registers are returned in the second of two words

  // Verifies the checksum of the factory data.
  IoStatus verify_trim_checksum(std::span<const u16> words, u16 expected) const;

  void print_rates(TaggedWriter& out) const;  // the last lines of printStatus()

  void deliver_entry(const Entry& entry, u64 time, bool is_last) override;

  u16 manufacturer_ = 0, chip_ = 0;
};

// Driver of the BAP482's early versions, which have different registers and deliver each measurement immediately.
#pragma once
#include "hub/sensors/pressure/bap482_family.h"

class EarlyBap482 final : public Bap482Family {
 public:
  struct VersionOptions {         // differences between the early versions
    bool has_dummy_byte = false;  // a read returns a dummy byte before the data
    u8 sample_size = 10;
    u8 trigger = 0;
  };

  constexpr EarlyBap482(HMXRegisterPort& port, const VersionOptions& options)
      : Bap482Family(port, 255, 255), options_(options) {}

  IoStatus probe(u32& score) override;
  IoStatus start(RunLoop& main) override;
  IoStatus readRegisters(u32 address, std::span<std::byte> out) override;
  IoStatus getChipValue210(u32& value) override {
    value = 16;
    return IoStatus::ok;
  }

 private:
  IoStatus write_register_and_wait(u32 number, u8 value);
  IoStatus write_and_verify(u32 number, u8 value);

  IoStatus wake() override;
  IoStatus stop_measuring(u8& measurement) override;
  IoStatus start_measuring(const Request& request) override;
  u32 batch_period(const Request& request) const override { return request.latency; }
  void read_frames() override;

  const VersionOptions options_;
  u8 chip_ = 0;
  HMXSequenceItem read_sample_[2]{};
};

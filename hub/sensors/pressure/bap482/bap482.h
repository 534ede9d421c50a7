// Driver of the barometer BAP482, which has a FIFO and a heater.
#pragma once
#include "hub/sensors/pressure/bap482/heater.h"
#include "hub/sensors/pressure/bap482_family.h"

class Bap482 final : public Bap482Family {
 public:
  static constexpr u32 kHmxPropertyPressureHeaterTargetResistance = 212;  // u32 in milliohm
  // This command uses HeaterSetup as payload and as answer.
  static constexpr u32 kHmxPacketTypePressureHeaterSetup = 59;
  struct HeaterSetup {
    u8 is_on, resistors, a, b;
  };

  constexpr explicit Bap482(HMXRegisterPort& port) : Bap482Family(port, 228, 48) {}

  IoStatus probe(u32& score) override;
  IoStatus start(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  IoStatus checkOperatingMode(SensorTestMode from, u32 to, Bytes configuration) override;
  IoStatus readRegisters(u32 address, std::span<std::byte> out) override {
    return frames_.read_registers(port_, address, out);
  }
  IoStatus writeRegisters(u32 address, Bytes data) override;  // supports only a single register
  RegisterList getRegisterList() override;
  IoStatus getChipValue210(u32& value) override {
    value = 24;
    return IoStatus::ok;
  }

 private:
  IoStatus identify();
  IoStatus test_interrupt_pin();
  IoStatus set_up_heater(Bytes data, Writer& out);

  IoStatus wake() override;
  IoStatus stop_measuring(u8& measurement) override;
  IoStatus start_measuring(const Request& request) override;
  u32 watermark(const Request& request) const override;
  u32 batch_period(const Request& request) const override { return watermark(request) * request.interval; }
  void read_frames() override;

  u8 chip_ = 0, variant_ = 0, revision_ = 0;
  char name_[30] = {};
  IoStatus pin_test_ = IoStatus::ok;
  float heater_trim_ = 1;
  u32 target_resistance_ = 0;  // in milliohm; 0: not set
  HMXSequenceItem read_fifo_[2]{};
  alignas(64) std::array<std::byte, 448> program_{};
  alignas(64) std::array<std::byte, 1088> results_{};
};

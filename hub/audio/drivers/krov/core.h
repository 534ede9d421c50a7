// The core of the audio processor, with its power, registers and firmware. Each ControlPort switches one function of
// the firmware on and off, through a bit in a register.
#pragma once
#include "hub/audio/drivers/component.h"

namespace krov {
class Core final : public Component {
 public:
  constexpr Core() : Component('krov', 'krov') {}

  IoStatus setMaxHeapSize(u64 size);  // limits the register records in a firmware image; no heap is involved
  IoStatus loadFirmware(Bytes image);

  // These functions work only while the firmware runs; otherwise they return `not_running`.
  IoStatus readRegister(u64 offset, std::span<std::byte> data);
  IoStatus writeRegister(u64 offset, Bytes data);

 private:
  bool is_reference_counted() const override { return true; }
  IoStatus perform_enable(bool on) override;
  IoStatus perform_reset() override;  // sets the registers to the values that the firmware expects

  u64 max_record_bytes_ = 0;
  bool is_ready_ = false;
};
extern Core core;

class ControlPort final : public Component {
 public:
  constexpr ControlPort(u32 id, u32 number) : Component(id, 'lecp'), offset_(0xF0'1000 + 8 * number) {}

 private:
  IoStatus set_hardware_powered(bool on) override { return core.enable(on); }
  IoStatus perform_enable(bool on) override;

  const u32 offset_;
};
extern std::array<ControlPort, 5> control_ports;
}  // namespace krov

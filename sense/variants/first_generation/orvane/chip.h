// Sends commands to the chip of the primary optical front end. The functions return false if the chip has not
// understood a command; it must then be restarted.
#pragma once
#include <optional>

#include "kernel/drivers/peripherals/dev_pins.h"
#include "sense/front_ends/chip_link.h"
#include "sense/variants/first_generation/orvane/errors.h"

class OrvaneChip {
 public:
  constexpr OrvaneChip(Sequencer& sequencer, PinController& pins, OrvaneErrors& errors)
      : link_(sequencer, kCommandChannel, true), pins_(pins), errors_(errors) {}

  [[nodiscard]] bool start() { return link_.start() && link_.enable(true); }
  [[nodiscard]] bool set_power(bool on) { return pins_.set_level(kPowerPin, on) == KSQ_ST_OK; }
  void restart();
  // The commands that the chip needs after each start, before its registers are written.
  [[nodiscard]] bool configure();
  [[nodiscard]] bool restore_window_function();  // writes the window function of configure() again
  bool is_first_revision();

  [[nodiscard]] bool orvane_pri_cmd_send(std::span<const u16> words) {
    return count_failed_access(link_.send(words));
  }
  [[nodiscard]] bool send_changes(FrontEndRegisters& registers) {
    return count_failed_access(link_.send_changes(registers));
  }
  [[nodiscard]] bool read(u32 number, std::span<u16> values) {
    return count_failed_access(link_.read(number, values));
  }
  [[nodiscard]] bool read_port(u32 number, std::span<u16> values) {
    return count_failed_access(link_.read_port(number, values));
  }

  static constexpr u32 kPowerPin = 71;

 private:
  static constexpr u32 kCommandChannel = 3;

  bool orvane_pri_reg_write(u32 number, u16 value) { return count_failed_access(link_.write(number, value)); }
  bool orvane_pri_indirect_write(u8 address, u8 data);
  bool configure_first_revision();
  bool count_failed_access(bool is_answered);

  ChipLink link_;
  PinController& pins_;
  OrvaneErrors& errors_;
  std::optional<u16> revision_;  // empty until it has been read
};

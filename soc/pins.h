// The pins of the always-on block. Chips and tests set the level of inputs and observe the outputs of the firmware.
//
//   chip.data_ready = [&](bool level) { pins.drive(31, level); };
//   pins.function(31) = [&](bool level) { sequencer.set_trigger(0, level); };  // while another block controls the pin
//   pins.output(71) = [&](bool level) { front_end.answers = level; };
#pragma once
#include <functional>
#include <map>
#include <string>

#include "soc/chip_interface.h"
#include "soc/storage.h"

namespace soc {

class Pins : public RegisterStorage {
 public:
  static constexpr u64 kRegisterWindowSize = 0x1000;
  static constexpr u32 kDrivenLowValue = 1 << 1;  // register value while the firmware drives the pin low
  using Listener = std::function<void(bool level)>;

  Pins(ChipInterface& chip, u32 first_line) : chip_(chip), first_line_(first_line) {}

  void drive(u32 pin, bool level);
  bool level(u32 pin) const;
  u32 function_of(u32 pin) const;                      // number of the block that controls the pin; 0: none
  std::function<void(u32 pin, bool level)> on_change;  // called when the level of any pin changes
  std::map<u32, std::string> names;                    // names of the signals on the board, for traces
  Listener& output(u32 pin) { return outputs_[pin]; }
  Listener& function(u32 pin) { return functions_[pin]; }

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

 private:
  static constexpr u32 kGroupCount = 7, kBankCount = 16;

  void handle_level_change(u32 pin, bool before);
  void update_interrupt_lines();

  ChipInterface& chip_;
  const u32 first_line_;
  std::map<u32, bool> driven_;
  std::map<u32, Listener> outputs_, functions_;
  u32 pending_[kGroupCount][kBankCount] = {};
  bool levels_[kGroupCount] = {};  // of the interrupt lines
};

}  // namespace soc

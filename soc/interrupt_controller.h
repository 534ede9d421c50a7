// The interrupt controller in the coprocessor's wrapper. Devices set the level of their lines. Reading the event
// register returns the next pending line and masks it; the firmware unmasks it after handling the interrupt.
#pragma once
#include <array>
#include <functional>

#include "soc/core/device.h"

namespace soc {

class InterruptController : public Device {
 public:
  enum class LineType : u32 { external = 1, mailbox = 4, group = 7 };
  static constexpr u32 specifier(LineType kind, u32 line) { return static_cast<u32>(kind) << 16 | line; }

  std::function<void(bool level)> irq, fiq;  // inputs of the core

  void set_interrupt_line(u32 specifier, bool level);
  // Connects or disconnects an external line. While it is disconnected, its level has no effect.
  void connect(u32 specifier, bool is_connected);
  void raise(u32 specifier);  // sets an external line by software; it stays set until the firmware clears it
  // Pending fast interrupts, one bit each; the firmware treats each of them as fatal.
  void set_pending_fiqs(u32 reason);
  bool is_masked(u32 specifier) const;
  void power_off() override;

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

 private:
  static constexpr u32 kExternalLineWordCount = 4;

  u32 next_pending() const;
  u32 acknowledge_next();
  void reset(u32 value);
  void update();

  std::array<u32, kExternalLineWordCount> external_{}, disconnected_{}, raised_{}, mask_{~0u, ~0u, ~0u, ~0u};
  u32 mailbox_ = 0;              // levels of the mailbox lines 0 to 11; only the mailbox block masks them
  std::array<u32, 2> groups_{};  // levels of the group lines 0 to 7 and 8 to 15, one bit for each line
  std::array<bool, 2> group_masked_{true, true};
  std::array<u32, 2> configuration_{};
  u32 pending_fiqs_ = 0, reset_ = 0;
  bool irq_level_ = false;
};

}  // namespace soc

// Simulates the chip around a driver in unit tests. Time passes while the driver accesses registers, delays or waits.
// Interrupt lines call the attached handlers, and device models can access the driver's memory.
//
//   NativeChip chip;
//   soc::Sequencer model(chip, ...);
//   NativeRegisterWindow window(0x1000, 0x1000, model);
//   ... the driver starts something ...
//   chip.run_for(20 * soc::kMicrosecond);
//
// Time also passes while a thread waits. To let it wait for a semaphore, start the kernel's real threads (processor.h).
#pragma once
#include <map>

#include "soc/chip_interface.h"
#include "soc/interrupt_controller.h"

class NativeChip : public soc::ChipInterface {
 public:
  NativeChip();
  ~NativeChip();
  NativeChip(const NativeChip&) = delete;

  void run_for(soc::Time duration);

  soc::Time now() const override;
  u64 ticks() const override;
  void schedule_after(soc::Time delay, std::function<void()> event) override;
  void read_memory(u64 address, std::span<std::byte> to) const override;
  void write_memory(u64 address, std::span<const std::byte> from) override;
  void set_interrupt_line(u32 specifier, bool level) override {
    interrupts.set_interrupt_line(specifier, level);
  }

  soc::InterruptController interrupts;

 private:
  static bool await_interrupt();
  void run_until(u64 end);  // in ticks
  void run_events();
  void handle_interrupts();
  void handle_next_interrupt();
  bool has_pending_interrupt() const;
  u64 next_event_time() const;

  std::multimap<u64, std::function<void()>> events_;  // ordered by time in ticks
  bool line_ = false;                                 // level of the interrupt controller's line to the core
};

// Interface through which a model accesses the chip around it. The simulated chip implements it, and so does the simple
// chip for unit tests (kernel/native/chip.h). So a driver's unit tests use the same models of the hardware as the
// firmware images.
#pragma once
#include <functional>
#include <span>

#include "soc/core/time.h"

namespace soc {

class ChipInterface {
 public:
  virtual ~ChipInterface() = default;

  virtual Time now() const = 0;
  virtual u64 ticks() const = 0;  // the counter that the firmware reads
  virtual void schedule_after(Time delay, std::function<void()> event) = 0;

  // Access memory by physical address. They throw if there is no memory.
  virtual void read_memory(u64 address, std::span<std::byte> to) const = 0;
  virtual void write_memory(u64 address, std::span<const std::byte> from) = 0;

  virtual void set_interrupt_line(u32 specifier, bool level) = 0;  // sets a line of the interrupt controller

  template <typename Value>
  Value load(u64 address) const {
    Value value;
    read_memory(address, std::as_writable_bytes(std::span(&value, 1)));
    return value;
  }
  template <typename Value>
  void store(u64 address, const Value& value) {
    write_memory(address, std::as_bytes(std::span(&value, 1)));
  }
};

}  // namespace soc

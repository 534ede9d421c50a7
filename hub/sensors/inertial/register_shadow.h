// Keeps a copy of a chip's registers, so that single bits can be changed without reading, and all registers can be
// restored after a power loss.
#pragma once
#include <array>
#include <utility>

#include "hub/buses/register_port.h"

class RegisterShadow {
 public:
  // `numbers` lists the registers in the order in which they are restored. Each register has `size` bytes.
  constexpr RegisterShadow(HMXRegisterPort& port, u32 size, std::span<const u16> numbers)
      : port_(port), size_(size), numbers_(numbers) {
    // Drivers are static objects, so this is an error at compile time.
    if (numbers.size() > values_.size()) __builtin_trap();
  }

  u16 operator[](u32 number) const { return values_[register_index(number)]; }
  // Writes a register. If the write fails, the copy keeps its old value, so that the write can be repeated.
  IoStatus write(u32 number, u32 value) {
    u16& known = values_[register_index(number)];
    const IoStatus status = send(number, value);
    if (status == IoStatus::ok) known = static_cast<u16>(value);
    return status;
  }
  IoStatus write(std::span<const std::pair<u32, u32>> settings);  // stops at the first failure
  IoStatus write_if_changed(u32 number, u32 value) {
    return (*this)[number] == value ? IoStatus::ok : write(number, value);
  }
  IoStatus restore();

 private:
  std::size_t register_index(u32 number) const;  // stops the image if the register is not in the list
  IoStatus send(u32 number, u32 value) {
    return HMX_register_write(port_, number, bytes_of(value).first(size_));
  }

  HMXRegisterPort& port_;
  const u32 size_;
  const std::span<const u16> numbers_;
  std::array<u16, 10> values_{};
};

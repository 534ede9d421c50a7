// Registers whose last value is known, so that some of their bits can change without reading them, and that are written again
// after the chip was without power.
#pragma once
#include <array>
#include <utility>

#include "hub/buses/register_port.h"

class RegisterShadow {
 public:
  // In the order in which they are written again. Each has `size` bytes.
  constexpr RegisterShadow(HMXRegisterPort& port, u32 size, std::span<const u16> numbers)
      : port_(port), size_(size), numbers_(numbers) {}

  u16 operator[](u32 number) const { return values_[place(number)]; }
  // One that fails leaves the value as it was, so that it can be tried again.
  IoStatus write(u32 number, u32 value) {
    u16& known = values_[place(number)];
    const IoStatus status = send(number, value);
    if (status == IoStatus::ok) known = static_cast<u16>(value);
    return status;
  }
  IoStatus write(std::span<const std::pair<u32, u32>> settings);  // up to the first that fails
  IoStatus write_changed(u32 number, u32 value) {
    return (*this)[number] == value ? IoStatus::ok : write(number, value);
  }
  IoStatus restore();

 private:
  std::size_t place(u32 number) const;  // the image stops if it is none of them
  IoStatus send(u32 number, u32 value) {
    return HMX_register_write(port_, number, bytes_of(value).first(size_));
  }

  HMXRegisterPort& port_;
  const u32 size_;
  const std::span<const u16> numbers_;
  std::array<u16, 8> values_{};
};

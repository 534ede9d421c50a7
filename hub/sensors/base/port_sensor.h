// A sensor whose chip is accessed through a register port. `Value` is the type of a register.
#pragma once
#include <utility>

#include "hub/buses/register_port.h"
#include "hub/framework/log.h"

template <typename Kind, typename Value>
class SensorWithRegisterPort : public Kind {
 public:
  template <typename... Arguments>
  constexpr explicit SensorWithRegisterPort(HMXRegisterPort& port, Arguments&&... arguments)
      : Kind(std::forward<Arguments>(arguments)...), port_(port) {}

  IoStatus readRegisters(u32 address, std::span<std::byte> out) override {
    return HMX_register_read(port_, address, out);
  }
  IoStatus writeRegisters(u32 address, Bytes data) override {
    return HMX_register_write(port_, address, data);
  }

 protected:
  ~SensorWithRegisterPort() = default;

  IoStatus read(u32 number, Value& value) {
    return HMX_register_read(port_, number, writable_bytes_of(value));
  }
  IoStatus write(u32 number, u32 value) {
    return HMX_register_write(port_, number, bytes_of(static_cast<Value>(value)));
  }

  HMXRegisterPort& port_;
};

// Calls of device operations by position.
#pragma once
#include "kernel/assert.h"
#include "kernel/devices/device.h"

template <typename First = u64, typename Second = u64, typename Third = u64>
KSQ_status _ksq_dev_call(KSQ_dev_handle* device, u32 position, First first = 0, Second second = 0,
                         Third third = 0) {
  const KSQ_dev_method _fn = device->methods ? device->methods[position] : nullptr;
  KSQ_CHECK(_fn != nullptr, "_fn != 0");
  return _fn(device, (u64)first, (u64)second, (u64)third);
}

inline KSQ_status _ksq_dev_control(KSQ_dev_handle* device, u32 selector, u64 argument = 0,
                                   void* result = nullptr) {
  return _ksq_dev_call(device, 0, selector, argument, result);
}
inline KSQ_status KSQ_dev_control(KSQ_dev_handle* device, u32 selector, u64 argument = 0,
                                  void* result = nullptr) {
  return _ksq_dev_control(device, selector, argument, result);
}

// Reading and writing typed registers: `read<OutboxControl>(device)`.
template <typename Register>
Register read(const RegisterWindow& window, u64 displacement = 0) {
  KSQ_ASSERT(window.rdi_mapped, "(handle)->rdi_mapped");
  const u64 address = window.base + Register::offset + displacement;
  Register value;
  if constexpr (sizeof value.word == 8)
    value.word = read_register64(address);
  else
    value.word = read_register32(address);
  return value;
}
template <typename Register>
void write(const RegisterWindow& window, Register value, u64 displacement = 0) {
  KSQ_ASSERT(window.rdi_mapped, "(handle)->rdi_mapped");
  const u64 address = window.base + Register::offset + displacement;
  if constexpr (sizeof value.word == 8)
    write_register64(address, value.word);
  else
    write_register32(address, value.word);
}

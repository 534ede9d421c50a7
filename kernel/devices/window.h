// Accesses a device's registers as words with named fields: read<OutboxControl>(device).full.
#pragma once
#include "kernel/assert.h"
#include "kernel/devices/registers.h"
#include "kernel/memory/order.h"

// The address is physical until the window is mapped. Base 0: there is no window.
struct RegisterWindow {
  u64 base = 0;
  u64 size = 0;
  u8 rdi_mapped = 0;
};

// A mapped window. All access functions take this type, and a RegisterWindow converts to it. Before several accesses,
// convert the window only once, since each conversion checks in debug builds that it is mapped.
struct Registers {
  Registers(const RegisterWindow& window, const char* condition = "(handle)->rdi_mapped",
            const char* file = __builtin_FILE(), u32 line = __builtin_LINE())
      : base(window.base) {
    if constexpr (kDebug)
      if (!window.rdi_mapped) [[unlikely]]
        _ksq_assertion_failed(file, line, condition);
  }

  u64 base;
};

// `displacement` selects one of several equal registers: its distance from the first one, in bytes.
template <typename Register>
Register read(Registers registers, u64 displacement = 0) {
  const u64 address = registers.base + Register::offset + displacement;
  Register value;
  if constexpr (sizeof value.word == 8)
    value.word = read_register64(address);
  else
    value.word = read_register32(address);
  return value;
}

template <typename Register>
void write(Registers registers, Register value, u64 displacement = 0) {
  const u64 address = registers.base + Register::offset + displacement;
  if constexpr (sizeof value.word == 8)
    write_register64(address, value.word);
  else
    write_register32(address, value.word);
}

// Writes a register after all earlier memory accesses. Use it for each write that lets a device, the host or another
// processor read or overwrite memory: starts, doorbells, messages and consumer indices.
template <typename Register>
void write_release(Registers registers, Register value, u64 displacement = 0) {
  memory_barrier();
  write(registers, value, displacement);
}

template <typename Register, typename Change>
void modify(Registers registers, Change change, u64 displacement = 0) {
  Register value = read<Register>(registers, displacement);
  change(value);
  write(registers, value, displacement);
}

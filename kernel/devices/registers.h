// Accesses device registers with single plain load and store instructions, the only ones that every bus and every
// debugger supports. For volatile pointers, compilers also generate other forms, such as pairs and address updates.
#pragma once
#include "common/fields.h"

#ifdef __aarch64__
inline u8 read_register8(u64 address) {
  u32 value;
  asm volatile("ldrb %w0, %1" : "=r"(value) : "m"(*reinterpret_cast<const volatile u8*>(address)) : "memory");
  return static_cast<u8>(value);
}
inline u16 read_register16(u64 address) {
  u32 value;
  asm volatile("ldrh %w0, %1"
               : "=r"(value)
               : "m"(*reinterpret_cast<const volatile u16*>(address))
               : "memory");
  return static_cast<u16>(value);
}
inline u32 read_register32(u64 address) {
  u32 value;
  asm volatile("ldr %w0, %1" : "=r"(value) : "m"(*reinterpret_cast<const volatile u32*>(address)) : "memory");
  return value;
}
inline u64 read_register64(u64 address) {
  u64 value;
  asm volatile("ldr %0, %1" : "=r"(value) : "m"(*reinterpret_cast<const volatile u64*>(address)) : "memory");
  return value;
}
inline void write_register8(u64 address, u8 value) {
  asm volatile("strb %w1, %0" : "=m"(*reinterpret_cast<volatile u8*>(address)) : "rZ"(value) : "memory");
}
inline void write_register16(u64 address, u16 value) {
  asm volatile("strh %w1, %0" : "=m"(*reinterpret_cast<volatile u16*>(address)) : "rZ"(value) : "memory");
}
inline void write_register32(u64 address, u32 value) {
  asm volatile("str %w1, %0" : "=m"(*reinterpret_cast<volatile u32*>(address)) : "rZ"(value) : "memory");
}
inline void write_register64(u64 address, u64 value) {
  asm volatile("str %x1, %0" : "=m"(*reinterpret_cast<volatile u64*>(address)) : "rZ"(value) : "memory");
}

// Waits until all writes have reached the devices.
inline void finish_register_accesses() { asm volatile("dsb sy" ::: "memory"); }
#else  // native tests provide these functions
u8 read_register8(u64 address);
u16 read_register16(u64 address);
u32 read_register32(u64 address);
u64 read_register64(u64 address);
void write_register8(u64 address, u8 value);
void write_register16(u64 address, u16 value);
void write_register32(u64 address, u32 value);
void write_register64(u64 address, u64 value);
inline void finish_register_accesses() {}
#endif

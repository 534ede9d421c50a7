// Maintenance of the core's cached address translations.
#pragma once
#include "kernel/core/context.h"
#include "kernel/memory/page.h"

#ifdef __aarch64__
// Returns the operand of the instructions that invalidate translations: bits 12 to 55 of the address.
constexpr u64 tlbi_operand(u64 address) { return address << 8 >> 20; }

// Removes the cached translation of an address. Required after changing a valid table entry.
inline void invalidate_translation(u64 address) {
  asm volatile("dsb ishst\n tlbi vaale1is, %0" ::"r"(tlbi_operand(address)) : "memory");
}
// Replaces a valid mapping. The core must never see the old and the new mapping at the same time, so the entry is
// invalid in between. The mapped memory may be the stack, so the code in between must not access memory.
inline void replace_translation(u64* entry, u64 descriptor, u64 address) {
  asm volatile("str xzr, %0\n dsb ishst\n tlbi vaale1is, %2\n dsb ish\n str %1, %0\n dsb ishst\n isb"
               : "=m"(*entry)
               : "r"(descriptor), "r"(tlbi_operand(address))
               : "memory");
}
inline void finish_translation_changes() { asm volatile("dsb ish\n isb" ::: "memory"); }

// Returns the physical address of a virtual one, or kNotMapped. Interrupts must be masked.
inline u64 translate(u64 address) {
  asm volatile("at s1e1r, %0\n isb" ::"r"(address) : "memory");
  const u64 result = KSQ_READ_REGISTER(par_el1);
  return result & 1 ? kNotMapped : result & 0x0000'FFFF'FFFF'F000;
}
#else
void invalidate_translation(u64 address);
inline void replace_translation(u64* entry, u64 descriptor, u64 address) {
  *entry = 0;
  invalidate_translation(address);
  *entry = descriptor;
}
void finish_translation_changes();
u64 translate(u64 address);
#endif

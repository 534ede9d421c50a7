// What the core remembers of the translation tables, and what it makes of them.
#pragma once
#include "kernel/core/context.h"
#include "kernel/memory/page.h"

#ifdef __aarch64__
// After a valid entry was changed.
inline void invalidate_translation(u64 address) {
  asm volatile("dsb ishst\n tlbi vaale1is, %0" ::"r"(address << 8 >> 20) : "memory");
}
// Another mapping in the place of a valid one, which the core has to forget first: it may not know both. What is mapped may
// be the stack, so nobody uses that in between.
inline void replace_translation(u64* entry, u64 descriptor, u64 address) {
  asm volatile("str xzr, %0\n dsb ishst\n tlbi vaale1is, %2\n dsb ish\n str %1, %0\n dsb ishst\n isb"
               : "=m"(*entry)
               : "r"(descriptor), "r"(address << 8 >> 20)
               : "memory");
}
inline void finish_translation_changes() { asm volatile("dsb ish\n isb" ::: "memory"); }

// The physical address behind a page's address, or kNotMapped. With interrupts masked.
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

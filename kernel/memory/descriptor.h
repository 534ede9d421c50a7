// Entries of the translation tables.
#pragma once
#include <optional>

#include "common/fields.h"
#include "kernel/memory/page.h"

union Descriptor {
  u64 word = 0;
  Bit64<0> valid;
  Bit64<1> is_table;  // the entry refers to a table; at the last level, the bit marks a page
  Field64<2, 4> memory_type;
  Field64<6, 7> access;
  Field64<8, 9> shareability;
  Bit64<10> accessed;
  Bit64<53> never_executable_at_el1;
  Bit64<54> never_executable_at_el0;
  Field64<55, 58> software;

  // An entry that permits no access is not valid, but keeps its address. Its `accessed` bit distinguishes it from an
  // empty entry.
  bool has_output_address() const { return valid || accessed; }

  static constexpr u64 kOutputAddressMask = (u64{1} << 48) - kPageSize;
  u64 output_address() const { return word & kOutputAddressMask; }
  void set_output_address(u64 address) { word = (word & ~kOutputAddressMask) | address; }
};

// Converts a mapping attribute word to a descriptor without an address. Returns 0 for no access, and nothing for an
// invalid word.
std::optional<u64> _ksq_mmu_attrs_to_descriptor(u32 attributes);
// Describes a descriptor by a mapping attribute word. The result does not include the entry's level in the tables. Do
// not map memory with it: for executable memory, it contains permission codes that KSQ_mmu_map does not accept.
u32 _ksq_mmu_descriptor_to_attrs(Descriptor descriptor);

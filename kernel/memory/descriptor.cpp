#include "kernel/memory/descriptor.h"

#include <algorithm>
#include <iterator>

#include "kernel/memory/mapping.h"

namespace {
union AttributeWord {
  u32 word = 0;
  Field32<0, 5> permission;
  Field32<6, 7> shareability;
  Field32<8, 15> type;
  Field32<24, 27> software;
};

enum Access : u64 { kReadWrite = 0, kReadWriteAtEl0 = 1, kReadOnly = 2, kReadOnlyAtEl0 = 3 };
struct Permission {
  u32 code;
  Access access;
  bool never_executable_at_el1, never_executable_at_el0;
};
constexpr Permission kPermissions[] = {{1, kReadOnly, true, true},        {3, kReadWrite, true, true},
                                       {5, kReadOnly, false, false},      {9, kReadOnlyAtEl0, true, true},
                                       {11, kReadOnlyAtEl0, true, false}, {27, kReadWriteAtEl0, true, true},
                                       {45, kReadOnlyAtEl0, false, false}};
constexpr u32 kPermissionCodes[] = {3, 27, 1, 9};
// _ksq_mmu_descriptor_to_attrs adds these bits to the permission code of executable memory.
constexpr u32 kExecutableBit = 4, kExecutableAtEl0Bit = 32;

// For each memory attribute index, the value of bits 8-15 of the attribute word.
constexpr u32 kMemoryTypes[] = {0x01, 0x02, 0x04, 0x20, 0x08, 0x40};

enum Shareability : u64 { kNonShareable = 0, kOuterShareable = 2, kInnerShareable = 3 };

Shareability shareability_of(AttributeWord attributes, const Permission& permission) {
  if (attributes.type != kMemoryTypes[0]) return kNonShareable;
  switch (attributes.shareability) {
    case 0: return permission.never_executable_at_el1 ? kOuterShareable : kNonShareable;
    case 1: return kNonShareable;
    case 3: return kInnerShareable;
    default: return kOuterShareable;
  }
}

// Returns the descriptor's shareability as encoded in an attribute word: the inverse of shareability_of. 0 stands for
// the default of the memory's type and permissions.
u32 shareability_code(Descriptor descriptor) {
  if (descriptor.memory_type != 0 || descriptor.shareability == kOuterShareable) return 0;
  if (descriptor.shareability == kInnerShareable) return 3;
  return descriptor.never_executable_at_el1 ? 1 : 0;
}
}  // namespace

std::optional<u64> _ksq_mmu_attrs_to_descriptor(u32 word) {
  const AttributeWord attributes{word};
  if (attributes.permission == 0) return 0;
  const auto permission =
      std::ranges::find(kPermissions, static_cast<u32>(attributes.permission), &Permission::code);
  if (permission == std::end(kPermissions)) return {};
  if (attributes.type == 0) return 0;
  const auto type = std::ranges::find(kMemoryTypes, static_cast<u32>(attributes.type));
  if (type == std::end(kMemoryTypes)) return {};

  Descriptor descriptor;
  descriptor.valid = 1;
  descriptor.accessed = 1;
  descriptor.memory_type = type - kMemoryTypes;
  descriptor.access = permission->access;
  descriptor.shareability = shareability_of(attributes, *permission);
  descriptor.never_executable_at_el1 = permission->never_executable_at_el1;
  descriptor.never_executable_at_el0 = permission->never_executable_at_el0;
  descriptor.software = attributes.software;
  return descriptor.word;
}

u32 _ksq_mmu_descriptor_to_attrs(Descriptor descriptor) {
  if (!descriptor.valid || descriptor.memory_type >= std::size(kMemoryTypes)) return 0;
  AttributeWord attributes;
  attributes.permission = kPermissionCodes[descriptor.access] |
                          (descriptor.never_executable_at_el1 ? 0 : kExecutableBit) |
                          (descriptor.never_executable_at_el0 ? 0 : kExecutableAtEl0Bit);
  attributes.shareability = shareability_code(descriptor);
  attributes.type = kMemoryTypes[descriptor.memory_type];
  attributes.software = static_cast<u32>(descriptor.software);
  return attributes.word;
}

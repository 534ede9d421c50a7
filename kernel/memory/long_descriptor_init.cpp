// Converts the translation spaces of the start-up code into those of the kernel.
#include "common/fields.h"
#include "kernel/assert.h"
#include "kernel/core/translation.h"
#include "kernel/image/link.h"
#include "kernel/image/patches.h"
#include "kernel/memory/tables.h"
#include "kernel/memory/tlb.h"

namespace {
union TranslationControl {
  u64 word = 0;
  Field64<0, 5> lower_size;  // 64 - log2 of the size
  Bit64<7> no_lower_walks;
  Field64<16, 21> upper_size;
  Bit64<23> no_upper_walks;
  Field64<32, 34> physical_size;
};

enum AddressSpaces : u64 { kLowerOnly = 1, kUpperOnly = 2, kBoth = 3 };

u32 address_space_size_log2() {
  return static_cast<u32>(link_symbol_value(__ksq_crt_mmu_addr_space_size_log2));
}

[[noreturn]] void abort_on_size_mismatch(TranslationControl control) {
  KSQ_abort("MMU VA sz %u 0=%zu 1=%zu", address_space_size_log2(), std::size_t{control.lower_size},
            std::size_t{control.upper_size});
}

constexpr u64 base_of_upper_space(u32 address_space_size_log2) {
  return -(u64{1} << address_space_size_log2);
}

void create_upper_address_space(TranslationControl control) {
  _ksq_mmu_init_space(&_ksq_upper_space, base_of_upper_space(address_space_size_log2()),
                      address_space_size_log2());
  control.upper_size = 64 - address_space_size_log2();
  control.no_upper_walks = 0;
  KSQ_WRITE_REGISTER(ttbr1_el1, _ksq_mmu_tables.physical(_ksq_upper_space.top_table));
  asm volatile("dsb ish\n isb" ::: "memory");
  KSQ_WRITE_REGISTER(tcr_el1, control.word);
  asm volatile("isb" ::: "memory");
}

void abort_if_private_address_space(TranslationControl control) {
  const u64 base = __ksq_patch_page_table_virt_base.read();
  const u64 size = __ksq_patch_mmu_ttbr1_private_space_size.read();
  if (!base || !size) return;
  const u32 own = 64 - static_cast<u32>(control.upper_size);
  KSQ_abort("MMU private: s:%llx!=%llx b:%llx!=%llx", 1ull << own, static_cast<unsigned long long>(size),
            static_cast<unsigned long long>(base_of_upper_space(own)), static_cast<unsigned long long>(base));
}

void adopt_boot_address_spaces(TranslationControl control) {
  const u64 spaces = link_symbol_value(__ksq_crt_mmu_ttbr_select_bitmap);
  const bool in_upper = spaces == kUpperOnly;
  const u32 size_field = static_cast<u32>(in_upper ? control.upper_size : control.lower_size);
  if (size_field == 0 || address_space_size_log2() >= 40) abort_on_size_mismatch(control);
  const u32 size = 64 - size_field;
  if (in_upper) {
    _ksq_upper_space = address_space_of(_ksq_mmu_tables.table(KSQ_READ_REGISTER(ttbr1_el1)),
                                        base_of_upper_space(size), size);
    abort_if_private_address_space(control);
  } else {
    _ksq_lower_space = address_space_of(_ksq_mmu_tables.table(KSQ_READ_REGISTER(ttbr0_el1)), 0, size);
  }
  if (spaces == kBoth) create_upper_address_space(control);
}
}  // namespace

void _ksq_mmu_init(u64 data_slide) {
  _ksq_mmu_tables = {.base = link_symbol_value(__ksq_crt_mmu_tables) + data_slide,
                     .pages = link_symbol_value(__ksq_crt_mmu_num_tables),
                     .virtual_offset = data_slide};
  adopt_boot_address_spaces({KSQ_READ_REGISTER(tcr_el1)});
}

void _ksq_mmu_set_mair_device_attr(bool write_back) {
  constexpr u64 kTransient = u64{0xFF} << 40;  // attribute index 5
  const u64 attributes = KSQ_READ_REGISTER(mair_el1);
  KSQ_WRITE_REGISTER(mair_el1, write_back ? attributes | kTransient : attributes & ~kTransient);
  // The core may have cached the old attribute with its translations.
  asm volatile("dsb sy\n isb\n tlbi vmalle1\n dsb sy\n isb" ::: "memory");
}

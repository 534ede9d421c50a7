// Symbols from the linker: positions in the image, and sizes that the image defines. A symbol's address is its value.
#pragma once
#include "common/types.h"

extern "C" {
// Segments. The read-only one starts at the image's first byte, the data segment on the page after the read-only one.
extern char __ksq_image_start[];  // equals the image's virtual address
extern char __ksq_text_end[];     // page-aligned
extern char __ksq_data_start[];
extern char __ksq_data_end[];  // page-aligned; end of the image in memory, including the zero-fill section

// The image's zero-fill section at the end of the data segment.
extern char __ksq_zerofill_start[], __ksq_zerofill_end[];

// Sizes of the sections with these names.
extern char __ksq_text_size[], __ksq_const_size[], __ksq_data_size[];

// Stacks, filled with "KSQSTACK" by the linker.
extern char __ksq_init_stack[], __ksq_crt_init_stack_len[];
extern char __ksq_irq_stack[], __ksq_crt_irq_stack_top[];
extern char __ksq_exc_stack[];  // page below the start-up stack, unmapped so that an overflow causes a fault

// Memory that is in use from the beginning: start-up stack and boot area.
extern char __ksq_in_use_start[], __ksq_in_use_end[];

// Translation tables.
extern char __ksq_armv8_bootstrap_page[];  // start of the boot area, which contains the first tables
extern char __ksq_crt_mmu_tables[], __ksq_crt_mmu_num_tables[];
extern char __ksq_crt_mmu_addr_space_size_log2[];
extern char __ksq_crt_mmu_ttbr_select_bitmap[];  // 1: lower translation base, 2: upper, 3: both

extern char __ksq_heap_start[], __ksq_heap_end[];

// Lists of constructors that are called when the image starts, the first list before the second one.
using KSQ_constructor = void (*)();
extern const KSQ_constructor __ksq_constructors_start[], __ksq_constructors_end[];
extern const KSQ_constructor __ksq_mod_init_start[], __ksq_mod_init_end[];

extern char __ksq_threads_start[], __ksq_threads_end[];  // statically defined threads
}

inline u64 link_symbol_value(const char* symbol) { return reinterpret_cast<u64>(symbol); }

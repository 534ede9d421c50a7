// What the linker lays down: places in the image, and sizes that each image chooses. The address of a symbol is its value.
#pragma once
#include "common/types.h"

extern "C" {
// Segments. The read-only one begins at the image's first byte, the data segment on the page behind it.
extern char __ksq_image_start[];  // its virtual address, too
extern char __ksq_text_end[];     // page-aligned
extern char __ksq_data_start[];
extern char __ksq_data_end[];  // page-aligned; the end of the image when it runs

// The image's own zero-fill section: the last thing in the data segment.
extern char __ksq_zerofill_start[], __ksq_zerofill_end[];

extern char __ksq_text_size[], __ksq_const_size[], __ksq_data_size[];  // of the sections with these names

// Stacks, filled with "KSQSTACK" at build time.
extern char __ksq_init_stack[], __ksq_crt_init_stack_len[];
extern char __ksq_irq_stack[], __ksq_crt_irq_stack_top[];
extern char __ksq_exc_stack[];  // a page below the start-up stack that nobody may touch

// In use before there is anything else: the start-up stack and the boot area.
extern char __ksq_in_use_start[], __ksq_in_use_end[];

// Translation tables.
extern char __ksq_armv8_bootstrap_page[];  // the boot area
extern char __ksq_crt_mmu_tables[], __ksq_crt_mmu_num_tables[];
extern char __ksq_crt_mmu_addr_space_size_log2[];
extern char __ksq_crt_mmu_ttbr_select_bitmap[];  // 1 lower translation base, 2 upper, 3 both

extern char __ksq_heap_start[], __ksq_heap_end[];

// Run when the image starts, the first list before the second.
using KSQ_constructor = void (*)();
extern const KSQ_constructor __ksq_constructors_start[], __ksq_constructors_end[];
extern const KSQ_constructor __ksq_mod_init_start[], __ksq_mod_init_end[];

extern char __ksq_threads_start[], __ksq_threads_end[];  // records of statically declared threads
}

inline u64 link_value(const char* symbol) { return reinterpret_cast<u64>(symbol); }

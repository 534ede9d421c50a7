// Patch records of every image.
#pragma once
#include "kernel/image/patch.h"

extern "C" {
extern Patch<u64> __ksq_patch__ksq_stack_guard;
extern Patch<u64> __ksq_patch__aslr_slide;            // in 4 KB pages; only used with chained fix-ups
extern Patch<u64> __ksq_patch__chain_starts;          // read by the loader
extern Patch<u32> __ksq_patch_armv8_timer_frequency;  // in Hz; 0: uses the hardware's value
extern Patch<u8> __ksq_patch__dseg_relocate;          // not 0: the data segment is copied at start-up
extern Patch<u64> __ksq_patch__dseg_virt_source;
extern Patch<u64> __ksq_patch__dseg_copy_length;
// Size of the running image including zero-fill memory, in bytes.
extern Patch<u32> __ksq_patch__ksq_runtime_size;
extern Patch<u64> __ksq_patch__page_table_base;
extern Patch<u8> __ksq_patch_armv8_ignorenthint;
extern Patch<u8> __ksq_patch_armv8_single_issue_neon;
extern Patch<u64> __ksq_patch_page_table_virt_base;
extern Patch<u64> __ksq_patch_mmu_ttbr1_private_space_size;
extern Patch<u64> __ksq_patch_qmv_wvxqrd_base;
extern Patch<u64> __ksq_patch_qmv_wvxqrd_size;  // in 16-byte entries
extern Patch<u64> __ksq_patch_qmv_krz_shared_base;
extern Patch<u64> __ksq_patch__page_table_size;  // in 4 KB pages
extern Patch<u64> __ksq_patch__zerofill_start;   // 0: uses the image's zero-fill section
extern Patch<u64> __ksq_patch__zerofill_length;
extern Patch<u64> __ksq_patch_tunables_start;
extern Patch<u32> __ksq_patch_tunables_size;
extern Patch<u64> __ksq_patch__ksq_dev_timebase_offset;
extern Patch<u32> __ksq_patch_KSQ_mc_remote_alignment;  // alignment of buffers shared with the host
extern Patch<u64> __ksq_patch_KSQ_cpu_physical_address;
extern Patch<u64> __ksq_patch_KSQ_cpu_wrapper_physical_address;
extern Patch<u64> __ksq_patch_KSQ_io_base;
extern Patch<u32> __ksq_patch_KSQ_io_size;
extern Patch<u32> __ksq_patch_KSQ_soc;
extern Patch<u32> __ksq_patch_KSQ_soc_revision;
}

#include "kernel/image/patches.h"

#include "kernel/image/link.h"
#include "kernel/protocol/image_information.h"

PATCH_RECORD_IN(1) Patch<u64> __ksq_patch__ksq_stack_guard{.tag = 'STKG', .value = 0x6B37A90C51E2D8F4};
PATCH_RECORD_IN(3) Patch<u64> __ksq_patch__aslr_slide{.tag = 'SLID', .value = 0x1000};
PATCH_RECORD_IN(3) Patch<u64> __ksq_patch__chain_starts{.tag = 'CSSS'};
PATCH_RECORD_IN(3) Patch<u32> __ksq_patch_armv8_timer_frequency{.tag = 'v8Fq'};
PATCH_RECORD_IN(3) Patch<u8> __ksq_patch__dseg_relocate{.tag = 'DSRL'};
PATCH_RECORD_IN(3) Patch<u64> __ksq_patch__dseg_virt_source{.tag = 'DSVS'};
PATCH_RECORD_IN(3) Patch<u64> __ksq_patch__dseg_copy_length{.tag = 'DSCL'};

// The record is defined in assembler code, since the linker provides the runtime size as an address, and C++ cannot
// store only 32 bits of an address in a constant. The compiler places assembler code before all variables of the same
// section. To keep the order of the records, this record is therefore in a section of its own.
asm(R"(
  .pushsection _ksq_patchbay.31, "aw"
  .globl __ksq_patch__ksq_runtime_size
  __ksq_patch__ksq_runtime_size: .ascii "ZSQK"
  .4byte 4, __ksq_image_size
  .popsection
)");

PATCH_RECORD_IN(32) Patch<u64> __ksq_patch__page_table_base{.tag = 'PTPB'};
PATCH_RECORD_IN(32) Patch<u8> __ksq_patch_armv8_ignorenthint{.tag = 'IGNT'};
PATCH_RECORD_IN(32) Patch<u8> __ksq_patch_armv8_single_issue_neon{.tag = 'SNeo'};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch_page_table_virt_base{.tag = 'PTVB'};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch_mmu_ttbr1_private_space_size{.tag = 'T1Ps'};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch_qmv_wvxqrd_base{.tag = 'WvxB'};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch_qmv_wvxqrd_size{.tag = 'WvxS', .value = 0x4000};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch_qmv_krz_shared_base{.tag = 'KrzB'};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch__page_table_size{.tag = 'PTPS'};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch__zerofill_start{.tag = 'DSZS'};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch__zerofill_length{.tag = 'DSZL'};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch_tunables_start{.tag = 'TUNS'};
PATCH_RECORD_IN(32) Patch<u32> __ksq_patch_tunables_size{.tag = 'TUNZ'};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch__ksq_dev_timebase_offset{.tag = 'KQTO'};
PATCH_RECORD_IN(32) Patch<u32> __ksq_patch_KSQ_mc_remote_alignment{.tag = 'McRA', .value = 0x4000};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch_KSQ_cpu_physical_address{.tag = kPatchControlBlockAddress};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch_KSQ_cpu_wrapper_physical_address{.tag = kPatchWrapperAddress};
PATCH_RECORD_IN(32) Patch<u64> __ksq_patch_KSQ_io_base{.tag = 'IOBA'};
PATCH_RECORD_IN(32) Patch<u32> __ksq_patch_KSQ_io_size{.tag = 'IOSZ'};
PATCH_RECORD_IN(5) Patch<u32> __ksq_patch_KSQ_soc{.tag = 'SOC_', .value = 0xFFFFFFFF};
PATCH_RECORD_IN(5) Patch<u32> __ksq_patch_KSQ_soc_revision{.tag = 'SOCR', .value = 0xFFFFFFFF};

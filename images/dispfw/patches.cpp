#include "display/platform/patches.h"

constexpr u32 kUnsetPatchValue = 0xFFFF'FFFF;

PATCH_RECORD_IN(2) Patch<std::array<char, 608>> display_patch_boot_args{.tag = 'bArg'};
PATCH_RECORD_IN(2) Patch<std::array<char, 16>> display_patch_name{.tag = 'name'};
PATCH_RECORD_IN(2) Patch<u64> display_patch_heap_base{.tag = 'RHB1'};
PATCH_RECORD_IN(2) Patch<u32> display_patch_heap_size{.tag = 'RHS1', .value = 16 << 20};

PATCH_RECORD_IN(4) Patch<u64> display_patch_always_on_base{.tag = 'bevA'};
PATCH_RECORD_IN(4) Patch<u32> display_patch_always_on_size{.tag = 'bevS'};
PATCH_RECORD_IN(4) Patch<std::array<char, 32>> display_patch_timing_tag{.tag = 'dspT'};
PATCH_RECORD_IN(4) Patch<u32> display_patch_id{.tag = 'dspI', .value = 1};
PATCH_RECORD_IN(4) Patch<u32> display_patch_role{.tag = 'role'};
PATCH_RECORD_IN(4) Patch<u32> display_patch_board_id{.tag = 'brdI'};
PATCH_RECORD_IN(4) Patch<u32> display_patch_board_revision{.tag = 'brdR'};
PATCH_RECORD_IN(4) Patch<u32> display_patch_dcoc{.tag = 'DCOC', .value = kUnsetPatchValue};
PATCH_RECORD_IN(4) Patch<u32> display_patch_dtcv{.tag = 'DTCV', .value = kUnsetPatchValue};
PATCH_RECORD_IN(4) Patch<u32> display_patch_dtcc{.tag = 'DTCC', .value = kUnsetPatchValue};
PATCH_RECORD_IN(4) Patch<u32> display_patch_dcda{.tag = 'DCDA', .value = kUnsetPatchValue};
PATCH_RECORD_IN(4) Patch<u32> display_patch_dlfc{.tag = 'DLFC', .value = kUnsetPatchValue};
PATCH_RECORD_IN(4) Patch<u32> display_patch_fdsw{.tag = 'FDSW', .value = kUnsetPatchValue};

PATCH_RECORD Patch<u32> display_patch_boot_stage{.tag = 'STG_'};

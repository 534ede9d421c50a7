// Data that the host's loader writes to the display image, in addition to the data that it writes to all images.
#pragma once
#include <array>

#include "kernel/image/patch.h"

extern "C" {
extern Patch<std::array<char, 608>> display_patch_boot_args;
extern Patch<std::array<char, 16>> display_patch_name;
// Memory for the heap. The image does not start without it.
extern Patch<u64> display_patch_heap_base;  // 'RHB1': physical address
extern Patch<u32> display_patch_heap_size;  // 'RHS1': in bytes; 16 MB by default

// Memory that is shared with the always-on processor.
extern Patch<u64> display_patch_always_on_base;
extern Patch<u32> display_patch_always_on_size;

// The panel's name, such as "DispTargetWx72" (display/block_base/panel_type.h). The image does not start without it.
extern Patch<std::array<char, 32>> display_patch_timing_tag;  // 'dspT'
extern Patch<u32> display_patch_id;                           // 'dspI': the panel's ID
extern Patch<u32> display_patch_role;
extern Patch<u32> display_patch_board_id, display_patch_board_revision;
// The boot stage in which the image was loaded; 1: by the boot loader.
extern Patch<u32> display_patch_boot_stage;

// Settings that services read through the platform expert. If all bits are set, the loader has not provided the
// setting.
extern Patch<u32> display_patch_dcoc, display_patch_dtcv, display_patch_dtcc;
extern Patch<u32> display_patch_dcda, display_patch_dlfc, display_patch_fdsw;
}

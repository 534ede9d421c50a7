// Register settings that an image applies once when it starts.
#pragma once
#include <span>

#include "kernel/status.h"

struct RegisterPatch {
  u64 window, window_size;  // physical; stays mapped while consecutive patches use the same window
  u32 offset;
  u32 width;      // 4 or 8 bytes
  u64 keep, set;  // the new value is (register & keep) | set
};

// Applies the patches in their order. Returns KSQ_ST_MAPPING_FAILED if a window cannot be mapped.
KSQ_status apply_register_patches(std::span<const RegisterPatch> patches);

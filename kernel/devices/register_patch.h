// Settings of the chip that an image makes once, when it starts.
#pragma once
#include <span>

#include "kernel/status.h"

struct RegisterPatch {
  u64 window, window_size;  // physical; mapped for as long as the patches that follow each other are in it
  u32 offset;
  u32 width;      // in bytes, 4 or 8
  u64 keep, set;  // the register becomes (register & keep) | set
};

KSQ_status apply_register_patches(std::span<const RegisterPatch> patches);  // KSQ_ST_MAPPING_FAILED

// The display's switches among the boot arguments. They count only if the host has said in its greeting that they do, so
// the first one to be read waits for that greeting.
#pragma once
#include "common/types.h"

bool gxv_boot_args_available();
bool gxv_get_boot_arg(const char* name, void* out, u32 size);  // false: not given, and `out` is unchanged

inline u32 gxv_boot_arg(const char* name, u32 otherwise) {
  gxv_get_boot_arg(name, &otherwise, sizeof otherwise);
  return otherwise;
}

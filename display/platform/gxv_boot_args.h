// Boot arguments of the display. They are only valid if the host has enabled them in its first message, so the first
// function that reads one waits for this message.
#pragma once
#include "common/types.h"

bool gxv_boot_args_available();
// Returns false and keeps `out` unchanged if there is no such argument.
bool gxv_get_boot_arg(const char* name, void* out, u32 size);

inline u32 gxv_boot_arg(const char* name, u32 default_value) {
  gxv_get_boot_arg(name, &default_value, sizeof default_value);
  return default_value;
}

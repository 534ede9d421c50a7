#include "display/platform/gxv_boot_args.h"

#include "display/platform/boot_args.h"
#include "kernel/host/management.h"

bool gxv_boot_args_available() {
  constexpr u32 kTakesBootArgs = 1;
  u32 options = 0;
  _ksq_mgmt_get_host_options(&options);
  return options & kTakesBootArgs;
}

bool gxv_get_boot_arg(const char* name, void* out, u32 size) {
  KSQ_mgmt_wait_for_services();
  return gxv_boot_args_available() && parse_boot_arg(name, out, static_cast<int>(size));
}

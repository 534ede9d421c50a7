#include "display/framebuffer/boot_options.h"

#include "display/platform/gxv_boot_args.h"

namespace GXV {

BootOptions BootOptions::read() {
  const auto is_on = [](const char* name, bool default_value = false) {
    return gxv_boot_arg(name, default_value) != 0;
  };
  const u32 frames_per_second = gxv_boot_arg("gxv_benchmark_fps", 0);
  return {.panics_on_failure = is_on("gxv_panic_on_boot_failure"),
          .is_disabled = is_on("gxv_disable_display"),
          .drops_obsolete_swaps = is_on("gxv_drop_obsolete_swap"),
          .drops_noop_swaps = is_on("gxv_drop_noop_swap", true),
          .panics_on_rejected_swap = is_on("gxv_swap_reject_panic"),
          .lights_up = is_on("light-em-up"),
          .benchmark_period = frames_per_second ? 1'000'000'000 / frames_per_second : 0,
          .scales_for_edr = is_on("gxv_enable_edr_scaling", true),
          .suppresses_power_off_report = is_on("gxv_skip_tzim_power_off")};
}

}  // namespace GXV

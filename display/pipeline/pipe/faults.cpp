#include "display/pipeline/pipe/faults.h"

#include "display/library/log.h"
#include "display/platform/gxv_boot_args.h"
#include "kernel/crash.h"

namespace GXV {
namespace {
union UnderrunPosition {
  static constexpr u32 offset = 0x46034;
  u32 word = 0;
  Field32<0, 15> line;
  Field32<16, 31> frame;
};

#define UNDERRUN_FORMAT                                                                                     \
  "GXV: display underrun [frame:%u] [line:%u] 0x%08xlatencies: GP [%u, %u] BIC [%u] PIODMA [%u] SMMU [%u] " \
  "SPUC [%u], DecompFail [GP0:%u] [GP1:%u], [Coord %08x]"
}  // namespace

// Reads the reactions to errors from the boot arguments. If several arguments are set, the last one read here counts.
void PipeFaults::did_boot() {
  action_ = gxv_boot_arg("gxv_fatal_irq_action", kStop);
  u32 value = 0;
  if (gxv_get_boot_arg("gxv_rack_debug", &value, sizeof value)) {
    action_ = value ? kStop : kLog;
    if (value) decompression_action_ = kStop;
  }
  if (gxv_get_boot_arg("disable_display_underrun_panic", &value, sizeof value))
    action_ = value ? kLog : kStop;
  decompression_action_ = gxv_boot_arg("gxv_gp_decomp_err_action", decompression_action_);
}

void PipeFaults::handle(u32 interrupts) {
  if (interrupts & kUnderrun) report_underrun(interrupts);
  check_gp_decompression();
  constexpr struct {
    u32 bit;
    const char* name;
  } kErrors[] = {{kOverflow, "sf_overflow"}, {kReadError, "axi_rd_err"}, {kWriteError, "axi_wr_err"}};
  for (const auto& [bit, name] : kErrors) {
    if (!(interrupts & bit)) continue;
    if (action_ == kStop) KSQ_abort("GXV %s: failure: %s [0x%x]\n", "int_handler", name, interrupts);
    if (action_ == kLog) log_error("GXV %s: failure: %s [0x%x]\n", "int_handler", name, interrupts);
  }
}

void PipeFaults::report_underrun(u32 interrupts) {
  const auto place = pipe_.stream.read<UnderrunPosition>();
  const auto latency = [&](u32 offset) { return pipe_.stream.read<WordRegister<0>>(offset).word; };
  const bool first = planes_[0].check_decompression_failure(false),
             second = planes_[1].check_decompression_failure(false);
  const u32 frame = place.frame, line = place.line;
  const u32 figures[] = {latency(0x46148), latency(0x4614C), latency(0x4615C), latency(0x46168),
                         latency(0x4616C), latency(0x46160), latency(0x46190)};
  const auto& [plane0, plane1, burn_in, commands, memory, subpixels, coordinate] = figures;
  pipe_.publish_boolean("underrun", true);
  if (action_ == kStop && gxv_boot_args_available())
    KSQ_abort(UNDERRUN_FORMAT, frame, line, interrupts, plane0, plane1, burn_in, commands, memory, subpixels,
              first, second, coordinate);
  if (action_ == kLog)
    log_error(UNDERRUN_FORMAT "\n", frame, line, interrupts, plane0, plane1, burn_in, commands, memory,
              subpixels, first, second, coordinate);
}

// Failures that do not stop the image are acknowledged. Otherwise, the hardware would report them again with the next
// frames, even for another layer.
void PipeFaults::check_gp_decompression() {
  const bool failed[] = {planes_[0].check_decompression_failure(false),
                         planes_[1].check_decompression_failure(false)};
  if (!failed[0] && !failed[1]) return;
  const bool enabled[] = {planes_[0].is_enabled(), planes_[1].is_enabled()};
  const bool stops = action_ == kStop && gxv_boot_args_available();
  for (u32 i = 0; i < 2; ++i)
    if (failed[i] && !(enabled[i] && stops)) planes_[i].check_decompression_failure(true);
  if (!(failed[0] && enabled[0]) && !(failed[1] && enabled[1])) return;
  if (stops)
    KSQ_abort("GXV: GP decompression failure: [GP0:%u enable:%u]                    [GP1:%u enable:%u]\n",
              failed[0], enabled[0], failed[1], enabled[1]);
  if (action_ == kLog)
    log_error("GXV: GP decompression failure: [GP0:%u enable:%u]                     [GP1:%u enable:%u]\n",
              failed[0], enabled[0], failed[1], enabled[1]);
}

}  // namespace GXV

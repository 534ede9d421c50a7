#include "display/blocks/swmpr.h"

#include <algorithm>
#include <cstdlib>

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/protocol/registry_calls.h"
#include "display/registry/platform_functions.h"

namespace GXV {
namespace {
using BrightnessCode = WordRegister<0x8034>;
using SourceLines = WordRegister<0x8038>;
using Temperature = WordRegister<0x803C>;
using Voltage = WordRegister<0x8040>;
}  // namespace

UPBlock_SWMPR::UPBlock_SWMPR(PipeServices& pipe) : pipe_(pipe), dbsr_compensator_(pipe), voltage_(pipe) {
  dbsr_compensator_.attach(source_line_changes_);
  voltage_.attach(voltage_changes_);
}

void UPBlock_SWMPR::did_boot() {
  dbsr_compensator_.load();
  pipe_.block_data.add<&DBSRCompensator::get_record, &DBSRCompensator::set_record>(28, dbsr_compensator_,
                                                                                   {4, 4});
}

bool UPBlock_SWMPR::load_voltages() {
  voltage_.load();
  dbvvp_changed();
  return true;
}

void UPBlock_SWMPR::activate() {
  if (!std::exchange(is_enabled_, true)) {
    program();
    pipe_.set_panel_access_by_controller(true);
  }
  if (!has_notified_host_ && link_accepts_calls()) call_platform_enable();
}

void UPBlock_SWMPR::deactivate() {
  if (std::exchange(is_enabled_, false)) pipe_.set_panel_access_by_controller(false);
}

void UPBlock_SWMPR::call_platform_enable() {
  constexpr u32 kNoResult = 0;
  has_notified_host_ = true;
  if (const auto enable = UPVAFProxy::withService(kProviderServiceCode, "function-swmpr_enable", kNoResult))
    static_cast<void>(enable->call(true, 0, nullptr));
  else
    log_error("GXV SWMPR %s: no platform function\n", "operator()");
}

// Writes the settings to registers that the controller reads with each frame.
void UPBlock_SWMPR::program() {
  program_dbsr();
  program_temperature();
  program_dbvvp();
}
void UPBlock_SWMPR::program_dbsr() {
  pipe_.stream.writeDirect(BrightnessCode{dbsr_compensator_.code()});
  pipe_.stream.writeDirect(SourceLines{dbsr_compensator_.value()});
}
void UPBlock_SWMPR::program_temperature() { pipe_.stream.writeDirect(Temperature{temperature_}); }
void UPBlock_SWMPR::program_dbvvp() { pipe_.stream.writeDirect(Voltage{voltage_.value()}); }

void UPBlock_SWMPR::dbsr_changed() {
  if (!is_enabled_) return;
  program_dbsr();
  pipe_.request_kpe();
}
void UPBlock_SWMPR::dbvvp_changed() {
  if (!is_enabled_) return;
  program_dbvvp();
  pipe_.request_kpe();
}

void UPBlock_SWMPR::set_brightness(u16 code, bool is_dimmed_digitally) {
  dbsr_compensator_.set_code(code);
  voltage_.set_code(code, is_dimmed_digitally);
}

void UPBlock_SWMPR::set_temperature(s32 temperature) {
  constexpr u32 kNegative = 1 << 7, kMax = 127;
  const u32 degrees = std::min<u32>((static_cast<u32>(std::abs(temperature)) + 0x8000) >> 16, kMax);
  const u32 now = degrees | (temperature < 0 ? kNegative : 0);
  if (std::exchange(temperature_, now) == now || !is_enabled_) return;
  program_temperature();
  pipe_.request_kpe();
}

}  // namespace GXV

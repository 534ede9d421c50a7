// Start and power of the pixel compensation
#include "display/blocks/dimming/pixel_compensation.h"
#include "display/library/log.h"
#include "display/library/wait.h"
#include "display/platform/gxv_boot_args.h"

namespace GXV {

using namespace compensation_registers;

namespace {
constexpr struct {
  u32 offset, value;
} kResetValues[] = {{0xB011C, ~0u}, {0xB0120, 0},    {0xB012C, ~0u},
                    {0xB0130, 0},   {0xB0100, 2048}, {0xB0104, 0}};

constexpr u32 kEnabledBit = 1, kFrameSizeAfterReset = 0x20'0020;
}  // namespace

bool UPBlock_PCC_v1::did_boot() {
  const bool is_allowed = !gxv_boot_arg("gxv_pcc_disable", 0);
  is_enabled_by_host_.reset(is_allowed && is_active());
  has_contrast_.reset(is_allowed && is_active());
  has_dark_enhancer_.reset(is_allowed && is_active());
  may_modulate_backlight_.reset(is_allowed && is_supported());
  registers_.capture(stream);
  // Bits 2 and 4 enable tables that are empty until the host provides them, together with these bits.
  registers_[CompensationRegisters::kControlRegister] = pipe.panel->generation >= 3 ? 0x4A : 0x0A;
  changes_.is_unused = registers_[CompensationRegisters::kPanelSizeRegister] == kFrameSizeAfterReset;
  pipe.block_data.add<&UPBlock_PCC_v1::get_config, &UPBlock_PCC_v1::set_config>(20, *this);
  return true;
}

void UPBlock_PCC_v1::mark_all_registers_dirty() {
  if (!changes_.is_unused) changes_.registers = 1;
  changes_.modulation = changes_.gain = changes_.dimming = changes_.contrast = 1;
  UPBlock::mark_all_registers_dirty();
}

bool UPBlock_PCC_v1::did_power_on() {
  set_enabled(false);
  may_power_up_ = true;
  if (!want_enabled()) update(false);
  return UPBlock::did_power_on();
}

bool UPBlock_PCC_v1::soft_reset() {
  constexpr u32 kTries = 170, kPause = 100;  // `kPause` in microseconds
  stream.writeDirect(Reset{1});
  if (wait_for(kTries, kPause, [this] { return !stream.read<Reset>().is_under_way; })) return true;
  log_error("%s: SoftReset timed out\n", "bool GXV::UPBlock_PCC_v1::soft_reset(GXV::VelkoRegisterStream *)");
  return false;
}

bool UPBlock_PCC_v1::did_program_static() {
  constexpr u32 kRuns = 0x2000'0000;
  if (pipe.system_type != kSecondaryDisplaySystem && !soft_reset()) return false;
  for (const auto& [offset, value] : kResetValues) stream.writeWord(offset, value);
  if (changes_.registers && !changes_.is_unused) restore_registers();
  stream.write(ClockGate{kRuns});
  write_control(false);
  update_controls();
  return true;
}

void UPBlock_PCC_v1::did_stop() {
  if (is_active())
    static_cast<void>(set_mcpu_power(
        false, "virtual void GXV::UPBlock_PCC_v1::did_black_frame(GXV::VelkoRegisterStream *)"));
  stream.writeDirect(Control{0});
  stream.writeDirect(Status{0});
  registers_[CompensationRegisters::kControlRegister] &= ~kEnabledBit;
  set_enabled(false);
}

GXVStatus UPBlock_PCC_v1::set_mcpu_power(bool on, const char* caller) {
  if (is_powered() == on) return GXV_OK;
  const GXVStatus status = processor_.set_power(on);
  if (status == GXV_OK)
    state_ = on ? State::powered : State::off;
  else
    log_error("%s: set_mcpu_power failed with 0x%x\n", caller, static_cast<u32>(status));
  return status;
}

void UPBlock_PCC_v1::write_control(bool on) {
  u32& control = registers_[CompensationRegisters::kControlRegister];
  control = (control & ~kEnabledBit) | (on ? kEnabledBit : 0);
  stream.write(Control{control});
  set_enabled(on);
}

void UPBlock_PCC_v1::restore_registers() {
  registers_.restore(stream);
  changes_.registers = 0;
  is_luma_active_ = false;
}

}  // namespace GXV

#include "kernel/platform/dev_cjq_v2.h"

#include <cstring>

#include "kernel/core/cpu.h"
#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/devices/method_run.h"
#include "kernel/exceptions/exception.h"
#include "kernel/power/power.h"

// The comment after each method is its position in the table.
KSQ_METHODS kControlBlockMethods[14] = {
    method<&ControlBlock::control>,             // 0
    _ksq_dev_bad_method,                        //
    _ksq_dev_bad_method,                        //
    method<&ControlBlock::set_sleep_allowed>,   // 3
    method<&ControlBlock::may_sleep>,           // 4
    method<&ControlBlock::set_first_setting>,   // 5
    method<&ControlBlock::first_setting>,       // 6
    method<&ControlBlock::set_second_setting>,  // 7
    method<&ControlBlock::second_setting>,      // 8
    method<&ControlBlock::set_core_option>,     // 9
    method<&ControlBlock::core_option>,         // 10
    method<&ControlBlock::read_status>,         // 11
    _ksq_dev_bad_method,                        //
    _ksq_dev_bad_method,                        //
};

namespace {
constexpr u64 kWrapperSize = 0x40'0000;

using FirstSettingRegister = WordRegister<0x12'0010, u64>;
using SecondSettingRegister = WordRegister<0x12'0008, u64>;
using Status = WordRegister<0x14'0008, u64>;  // three consecutive registers

// Registers that the two generations of cores have at different addresses.
struct CoreRegisters {
  // Mask of the bit that set_core_option() changes; 0: the core has no such option and no status words.
  u64 option = 0;
  u64 option_register = 0;
  u64 status[3]{};
};
constexpr CoreRegisters kFirstGenerationRegisters{1u << 20, 0x5'1838, {0x5'2038, 0x5'2058, 0x5'2068}};
constexpr CoreRegisters kSecondGenerationRegisters{u64{1} << 46, 0x5'1C18, {0x5'2138, 0x5'2158}};

CoreRegisters core_registers() {
  const u32 type = _ksq_arch_get_core_type();
  if ((type >= 1 && type <= 5) || type == 7) return kFirstGenerationRegisters;
  if (type >= 9 && type <= 13) return kSecondGenerationRegisters;
  return {};
}

// This core type loses its registers during a normal wait, although it does not report this.
constexpr u32 kCoreTypeWithoutRetention = 13;
void wait_with_registers_saved() {
  if (_ksq_arch_wait_for_interrupt_retention()) _ksq_arch_configure_cpu();
}

u32 write_crash_section(void* device, u8* output, u32 capacity) {
  u64 words[ControlBlock::kStatusWordCount];
  if (capacity < sizeof words) {
    _ksq_crashlog_truncated();
    return 0;
  }
  static_cast<const ControlBlock*>(device)->read_status(words);
  std::memcpy(output, words, sizeof words);
  return sizeof words;
}
}  // namespace

KSQ_status ControlBlock::map() {
  size = kWrapperSize;
  return KSQ_dev_map_registers(this);
}

KSQ_status ControlBlock::start() {
  if (const KSQ_status status = map()) return status;
  if (const KSQ_status status = _ksq_exception_append_handler(_ksq_cjq_serror_filter)) return status;
  ignore(KSQ_crashlog_register_handler('CcjQ', 0x100, write_crash_section, this));
  may_sleep_ = may_sleep();
  first_setting_ = first_setting();
  second_setting_ = second_setting();
  core_option_ = core_option();
  set_sleep_allowed(may_sleep_);
  enable_core(true);
  if (_ksq_arch_get_core_type() == kCoreTypeWithoutRetention)
    _ksq_platform_wait_for_interrupt = wait_with_registers_saved;
  return KSQ_ST_OK;
}

// Disables the core if it will be powered down. In all other states, the core only waits for an interrupt, and may
// sleep meanwhile. Exception: without retention, a sleeping core loses its registers, which are not saved before a wait
// in the mode KSQ_PLATFORM_WAITS. It must then stay awake.
void ControlBlock::suspend(u32 state) {
  const bool waits = _ksq_power_state_being_entered() == KSQ_POWER_NAP || _ksq_power_state_check(state) ||
                     (state == KSQ_POWER_SLEEP && _ksq_power_deep_idle_mode() == KSQ_DEEP_IDLE_WAITS);
  if (!waits) {
    write_sleep_bit(false);
    enable_core(false);
  } else if (_ksq_arch_has_retention() || _ksq_power_get_platform_mode() != KSQ_PLATFORM_WAITS) {
    begin_wait();
  }
}

void ControlBlock::resume(u32 state) {
  if (_ksq_power_state_check(state)) {  // the registers are unchanged since suspend()
    end_wait();
    return;
  }
  _ksq_arch_configure_cpu();
  set_sleep_allowed(may_sleep_);
  set_first_setting(first_setting_);
  set_second_setting(second_setting_);
  set_core_option(core_option_);
  enable_core(true);
}

KSQ_status ControlBlock::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP:
    case KSQ_DEV_RESET: return KSQ_ST_OK;
    case KSQ_DEV_IDLE: suspend(static_cast<u32>(argument)); return KSQ_ST_OK;
    case KSQ_DEV_WAKE: resume(static_cast<u32>(argument)); return KSQ_ST_OK;
    default: return _ksq_dev_common_control(kControlBlockMethods, selector, argument, result);
  }
}

void ControlBlock::enable_core(bool on) {
  const UnmeasuredInterruptGuard whole;
  modify<Control>(*this, [&](Control& control) { control.disabled = !on; });
}

void ControlBlock::write_sleep_bit(bool on) {
  const UnmeasuredInterruptGuard whole;
  set_sleep_bit(on);
}

void ControlBlock::set_sleep_allowed(u32 on) {
  may_sleep_ = on != ~0u && on & 1;
  write_sleep_bit(may_sleep_);
}
bool ControlBlock::may_sleep() const { return read<Control>(*this).may_sleep; }

void ControlBlock::set_first_setting(u32 value) {
  first_setting_ = value;
  write(*this, FirstSettingRegister{value});
}
u32 ControlBlock::first_setting() const { return static_cast<u32>(read<FirstSettingRegister>(*this).word); }

void ControlBlock::set_second_setting(u32 value) {
  second_setting_ = value;
  write(*this, SecondSettingRegister{value});
}
u32 ControlBlock::second_setting() const { return static_cast<u32>(read<SecondSettingRegister>(*this).word); }

void ControlBlock::set_core_option(bool on) {
  const CoreRegisters core = core_registers();
  if (!core.option) return;
  core_option_ = on;
  modify<WordRegister<0, u64>>(
      *this, [&](auto& option) { option.word = on ? option.word | core.option : option.word & ~core.option; },
      core.option_register);
}
bool ControlBlock::core_option() const {
  const CoreRegisters core = core_registers();
  if (!core.option) return false;
  return read<WordRegister<0, u64>>(*this, core.option_register).word & core.option;
}

void ControlBlock::read_status(u64* words) const {
  const Registers registers(*this);
  for (u32 i = 0; i < 3; ++i) *words++ = read<Status>(registers, 8 * i).word;
  for (const u64 at : core_registers().status)
    *words++ = at ? read<WordRegister<0, u64>>(registers, at).word : 0;
}

void _ksq_cjq_enable_core(bool on) { KSQ_dev_cjq.enable_core(on); }

#include "kernel/drivers/power/dev_power_domain.h"

#include <algorithm>
#include <bit>

#include "kernel/core/interrupts.h"
#include "kernel/devices/method_run.h"
#include "kernel/memory/mc.h"
#include "kernel/power/power.h"
#include "kernel/time/generic_timebase.h"

KSQ_METHODS kPowerDomainMethods[1] = {method<&PowerDomain::control>};

namespace {

u64 now() { return KSQ_timebase_get_time(&KSQ_DEV_TIMEBASE); }
}  // namespace

KSQ_status PowerDomain::start(PowerDomain* parent) {
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  if (status_window.base)
    if (const KSQ_status status = KSQ_dev_map_registers(&status_window)) return status;
  KSQ_lock_init(&own_lock_);
  lock_ = parent ? parent->lock_ : &own_lock_;
  ramp_.callback = [](void* self) { static_cast<PowerDomain*>(self)->set_ready(); };
  limit_.callback = [](void* self) { static_cast<PowerDomain*>(self)->abort_on_switch_timeout(); };
  ramp_.argument = limit_.argument = this;
  watched_ = on_time_limit || duty_limit;
  count_ = 0;
  ready_ = false;
  // If only the image has restarted, its previous run may have left the domain on.
  if (is_enabled()) set_control_bits(false);
  on_time_ = off_time_ = 0;
  changed_at_ = now();
  return KSQ_ST_OK;
}

KSQ_status PowerDomain::control(u32 selector, u64 argument, void* result) {
  const bool forced = result;
  const auto unless = [](bool holds) { return holds ? KSQ_ST_OK : KSQ_ST_NOT_READY; };
  switch (selector) {
    case KSQ_DEV_INIT: return start(reinterpret_cast<PowerDomain*>(argument));
    case KSQ_DEV_STOP:
    case KSQ_DEV_RESET:
    case KSQ_DEV_IDLE:
    case KSQ_DEV_WAKE: break;
    case KSQ_DOMAIN_ENABLE: enable(forced); break;
    case KSQ_DOMAIN_RELEASE: release(forced); break;
    case KSQ_DOMAIN_WATCH: set_watchdog_enabled(argument); break;
    case KSQ_DOMAIN_IS_READY: return unless(is_ready());
    case KSQ_DOMAIN_ENABLE_AND_CALL: enable_and_call(reinterpret_cast<Completion*>(argument), forced); break;
    case KSQ_DOMAIN_ENABLE_AND_WAIT: enable_and_wait(forced); break;
    case KSQ_DOMAIN_IS_ENABLED: return unless(is_enabled());
    case KSQ_DOMAIN_READ_STATUS: return read_status(reinterpret_cast<u32*>(argument));
    default: return _ksq_dev_common_control(kPowerDomainMethods, selector, argument, result);
  }
  return KSQ_ST_OK;
}

void PowerDomain::enable(bool forced) {
  if (forced) return switch_on();
  const LockGuard guard(*lock_);
  if (count_++ == 0) switch_on();
}

void PowerDomain::release(bool forced) {
  if (forced) {
    if (transient_window) _ksq_mc_transient_end();
    return switch_off();
  }
  const LockGuard guard(*lock_);
  if (count_ == 0) KSQ_abort("Unbalanced deassert");
  if (transient_window) _ksq_mc_transient_end();
  if (--count_ == 0) switch_off();
}

void PowerDomain::enable_and_wait(bool forced) {
  enable(forced);
  if (!is_ready() && ramp_delay) {
    _ksq_delay_ticks(static_cast<s64>(ramp_delay));
    set_ready();
  }
  while (!is_ready()) _ksq_delay_ticks(static_cast<s64>(poll_interval));
  if (transient_window) _ksq_mc_transient_begin();
}

void PowerDomain::enable_and_call(Completion* completion, bool forced) {
  enable(forced);
  completion->domain = this;
  completion->next_poll = {.callback =
                               [](void* waiting) {
                                 auto* const at = static_cast<Completion*>(waiting);
                                 at->domain->poll_ready(at);
                               },
                           .argument = completion};
  poll_ready(completion);
}

void PowerDomain::poll_ready(Completion* completion) {
  if (!is_ready()) return KSQ_timer_call_after(&completion->next_poll, poll_interval);
  if (transient_window) _ksq_mc_transient_begin();
  completion->function(completion->argument);
}

void PowerDomain::switch_on() {
  if (watched_ && on_time_limit) KSQ_timer_call_after(&limit_, on_time_limit);
  set_control_bits(true);
  if (ready_while_on && _ksq_power_local_state() == KSQ_POWER_ON)
    set_ready();
  else if (ramp_delay)
    KSQ_timer_call_after(&ramp_, ramp_delay);
}

void PowerDomain::switch_off() {
  KSQ_timer_cancel(&ramp_);
  KSQ_timer_cancel(&limit_);
  ready_ = false;
  finish_register_accesses();  // writes to the domain must not arrive after its power is off
  set_control_bits(false);
  const u64 time = std::max<u64>(on_time_ + off_time_, 1);
  if (watched_ && duty_limit && 100 * on_time_ / time > duty_limit)
    KSQ_abort("%s wdog dc>%u%%", name, duty_limit);
}

// Sets or clears the domain's bits in the control register, and adds the time since the last change to the on or off
// time. Interrupts are masked, since a forced change takes no lock, and several domains share the register.
void PowerDomain::set_control_bits(bool on) {
  const UnmeasuredInterruptGuard masked;
  const u64 time = now();
  modify<WordRegister<0>>(
      *this,
      [&](WordRegister<0>& bits) {
        u64& time_in_state = bits.word & on_mask ? on_time_ : off_time_;
        time_in_state += time - changed_at_;
        bits.word = on ? bits.word | on_mask : bits.word & ~on_mask;
      },
      control_offset);
  changed_at_ = time;
}

bool PowerDomain::is_enabled() const { return read<WordRegister<0>>(*this, control_offset).word & on_mask; }

bool PowerDomain::is_ready() const {
  u32 value;
  return ready_ || (read_status(&value) == KSQ_ST_OK && value == ready_value);
}

KSQ_status PowerDomain::read_status(u32* value) const {
  *value = 0;
  if (!status_mask) return KSQ_ST_UNKNOWN_STATE;
  const u32 status = read<WordRegister<0>>(status_window, status_offset).word;
  *value = (status & status_mask) >> std::countr_zero(status_mask);
  return KSQ_ST_OK;
}

void PowerDomain::set_watchdog_enabled(bool on) {
  watched_ = on;
  if (!on) KSQ_timer_cancel(&limit_);
}

void PowerDomain::abort_on_switch_timeout() {
  using ull = unsigned long long;
  const u32 shown = status_mask ? read<WordRegister<0>>(status_window, status_offset).word : 0;
  KSQ_abort("%s wdog on>%llums,t=%llu,r=0x%08x,s=0x%08x", name, ull{on_time_limit / 1000}, ull{changed_at_},
            read<WordRegister<0>>(*this, control_offset).word, shown);
}

#include "sense/kelsund_chip/control.h"

#include <optional>
#include <utility>

#include "sense/kelsund/restart_limit.h"
#include "sense/kelsund_chip/errors.h"
#include "sense/kelsund_chip/lines.h"
#include "sense/kelsund_chip/link.h"
#include "sense/kelsund_chip/registers.h"
#include "sense/platform/watchdog.h"
#include "sense/variants/second_generation/bexite/bexite_pri.h"

KelsundState kls_state;
_ksq_lock kls_lock;
bool kelsund_is_manual, kelsund_holds_link;

namespace {
u32 watchdog = kNoWatchdog;

enum HaltCause : u8 { kFirstStart, kRestart, kUnexpectedStop } cause;
std::optional<KelsundState> state_before_halt;
bool is_after_restart;
bool is_set_up_due;             // the chip has started, but the link was off when it was to be configured
volatile bool is_unresponsive;  // set when the watchdog expires
KelsundRestartLimit restart_limit;

// Returns whether the watchdog restarts a silent chip. While the host controls the chip directly, this is only the case
// until the chip is configured: a silent chip would otherwise stay halted, and the host could not end its direct control.
bool uses_watchdog() { return !kelsund_is_manual || kls_state < kKelsundReady; }

void enable_watchdog(bool on) {
  if (uses_watchdog()) kls_wdg_set(on);
}

void kls_halt() {
  if (!state_before_halt) state_before_halt = kls_state;
  kls_state = kKelsundHalted;
  is_set_up_due = false;
  for (const KelsundLine line :
       {kKelsundRunLine, kKelsundAlwaysLowLine, kKelsundRunLine2, kKelsundStreamLine})
    kls_line_set(line, false);
}

// Halts the chip and restarts it, and also the optical front end, if `restart_limit` allows it. The watchdog remains
// armed meanwhile, to try it again.
void restart_chip(bool is_after_pause) {
  kls_halt();
  cause = kRestart;
  kls_stream_update();
  if (restart_limit.allows_restart(is_after_pause)) {
    restart_limit.count_restart();
    kls_pulse_reset();
  }
  kls_wdg_set(!restart_limit.is_defective());
}

void kls_deliver(const KelsundCallbacks& callbacks) {
  if (!kelsund_is_manual) callbacks.on_frame(std::exchange(is_after_restart, false));
}

void resume_after_halt(const KelsundCallbacks& callbacks) {
  is_after_restart = true;
  const KelsundState state = state_before_halt.value_or(kKelsundReady);
  if (state >= kKelsundStartingToStream && state != kKelsundStopping) {
    ignore(kls_start(false));  // if the chip ran before, finish_start() lets it run again
    return;
  }
  state_before_halt.reset();
  if (state == kKelsundStopping) kls_deliver(callbacks);
}

void kls_reinit(const KelsundCallbacks& callbacks) {
  if (kelsund_is_manual) {
    kls_registers.load_defaults();
    state_before_halt.reset();
  }
  kls_state = kKelsundReady;
  kls_registers.mark_all_changed();
  kls_registers.set(kKelsundRunBit, 0);
  kls_apply_calibration();
  const CommStatus result = kls_shadow_flush();
  is_set_up_due = result == CommStatus::not_ready;
  if (is_set_up_due) kls_state = kKelsundHalted;  // until the link is on
  if (!result) return;
  restart_limit.on_set_up();
  kls_wdg_set(0);
  if (cause == kFirstStart) kls_stream_update();
  callbacks.on_reset();
  if (cause != kFirstStart) resume_after_halt(callbacks);
}

// Configures the chip again after a halt. If starts are verified (`checks_start`) and the chip has not yet reported
// that it can be set up, configure_or_restart_kelsund() does this with the next frame.
void configure_kelsund_after_halt(KelsundStatus status, const KelsundCallbacks& callbacks) {
  kls_read_back.pop_values();
  if (!status.has_stopped) {
    kls_stream_restart();
    return;
  }
  if (!bexite_pri.checks_start || status.can_be_set_up) {
    kls_reinit(callbacks);
    return;
  }
  kls_state = kKelsundAwaitingReadiness;
  enable_watchdog(true);
}

void configure_or_restart_kelsund(KelsundStatus status, const KelsundCallbacks& callbacks) {
  if (status.can_be_set_up)
    kls_reinit(callbacks);
  else
    kls_stream_restart();
}

CommStatus start_kelsund_run() {
  for (const u32 level : {0u, 1u})
    if (const CommStatus result = kls_reg_write(kKelsundTrigger, level); !result) return result;
  kls_line_set(kKelsundRunLine2, true);
  kls_line_set(kKelsundRunLine, true);
  kls_state = kKelsundRunning;
  enable_watchdog(true);
  return CommStatus::ok;
}

void finish_start(KelsundStatus status, const KelsundCallbacks& callbacks) {
  if (!status.is_ready) {
    kls_stream_restart();
    return;
  }
  callbacks.on_started();
  const bool was_running = state_before_halt == kKelsundStartingToRun || state_before_halt == kKelsundRunning;
  if (kls_state == kKelsundStartingToRun || was_running) {
    kls_state = kKelsundStartingToRun;  // until the chip confirms that it runs
    if (!start_kelsund_run()) return;
  } else {
    kls_state = kKelsundStreaming;
    enable_watchdog(false);
  }
  state_before_halt.reset();
}

void finish_kelsund_run(const KelsundCallbacks& callbacks) {
  const bool ends = kls_state == kKelsundStopping;
  kls_line_set(kKelsundRunLine, false);
  kls_line_set(kKelsundRunLine2, false);
  kls_state = kKelsundStreaming;
  enable_watchdog(false);
  if (ends) ignore(kls_stop());
  kls_deliver(callbacks);
}
}  // namespace

void kls_stream_update() {
  if (!kelsund_is_manual && !kelsund_holds_link) ignore(kls_link_enable(kls_state != kKelsundReady));
}

void kls_stream_restart() { restart_chip(false); }

CommStatus kls_start(bool runs) {
  if (kls_state > kKelsundReady) return CommStatus::ok;
  if (kls_state != kKelsundReady) return CommStatus::failed;
  kls_state = runs ? kKelsundStartingToRun : kKelsundStartingToStream;
  kls_stream_update();
  kls_line_set(kKelsundStreamLine, true);
  kls_registers.set(kKelsundRunBit, 1);
  ignore(kls_shadow_flush());  // also writes a calibration that has arrived since the chip was set up
  enable_watchdog(true);
  return CommStatus::ok;
}

CommStatus kls_stop() {
  if (kls_state == kKelsundReady) return CommStatus::ok;
  if (kls_state != kKelsundStreaming) return CommStatus::failed;
  ignore(kls_reg_write(kKelsundRunBit, 0));
  kls_state = kKelsundReady;
  state_before_halt.reset();
  kls_line_set(kKelsundStreamLine, false);
  kls_stream_update();
  return CommStatus::ok;
}

CommStatus kls_enter_run() {
  if (kls_state == kKelsundRunning) return CommStatus::ok;
  return kls_state == kKelsundStreaming ? start_kelsund_run() : CommStatus::failed;
}

bool kls_is_active() {
  return (kls_state == kKelsundStreaming || kls_state == kKelsundReady) && kls_link_is_enabled();
}

void kls_wdg_set(u32 on) { wdg_set_active(watchdog, on); }

void kls_wdg_expired(u32 id) {
  if (id == watchdog) is_unresponsive = kls_wake();
}

void kls_handle_wake(const KelsundCallbacks& callbacks) {
  if (std::exchange(const_cast<bool&>(is_unresponsive), false) && uses_watchdog()) {
    kelsund_count_error(kKelsundFrameTimeouts);
    restart_chip(true);
  }
  if (kls_link_is_connecting()) ignore(kls_link_enable(true));
  if (is_set_up_due && kls_link_is_enabled()) {
    kls_reinit(callbacks);
    kls_stream_update();
  }
  if (kls_state >= kKelsundReady && kls_link_is_enabled()) ignore(kls_shadow_flush());
}

bool kls_control_start() {
  constexpr wdg_config kWatchdog{
      .limit = 20, .expired = kls_wdg_expired, .name = {'b', 'e', 'x', 'i', '_', 'a', 'u', 'x'}};
  kls_registers.load_defaults();
  for (const KelsundLine line :
       {kKelsundRunLine, kKelsundAlwaysLowLine, kKelsundRunLine2, kKelsundStreamLine})
    kls_line_set(line, false);
  if (!kls_ep_attach()) return false;
  watchdog = wdg_register(&kWatchdog);
  return true;
}

void kls_handle_frame(KelsundStatus status, const KelsundCallbacks& callbacks) {
  if (kls_state != kKelsundHalted && status.has_stopped) {
    kls_halt();
    cause = kUnexpectedStop;
    kelsund_count_error(kKelsundUnexpectedStops);
  }
  switch (kls_state) {
    case kKelsundHalted: configure_kelsund_after_halt(status, callbacks); break;
    case kKelsundAwaitingReadiness: configure_or_restart_kelsund(status, callbacks); break;
    case kKelsundStartingToStream:
    case kKelsundStartingToRun: finish_start(status, callbacks); break;
    case kKelsundPausing:
    case kKelsundStopping: finish_kelsund_run(callbacks); break;
    case kKelsundRunning: kls_deliver(callbacks); break;
    default: break;
  }
  kls_stream_update();
  if (!kelsund_is_manual) wdg_kick(watchdog);
}

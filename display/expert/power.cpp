// The platform expert's control of the coprocessor's power
#include "kernel/power/power.h"

#include <algorithm>

#include "display/expert/platform_expert.h"
#include "display/platform/devices.h"
#include "display/platform/power_hook.h"
#include "kernel/assert.h"
#include "kernel/devices/window.h"
#include "kernel/platform/power_thread.h"
#include "kit/log.h"
#include "kit/services/data_property.h"
#include "kit/work/time.h"

namespace {
// Platform mode while a service needs the coprocessor. The kernel idles as in KSQ_PLATFORM_IDLE, but the power trace
// shows this value instead of 0.
constexpr u32 kRetentionMode = 1;
constexpr u64 kPowerThreadStackSize = 64 << 10;

union WakeTimerLow {
  static constexpr u64 offset = 0;
  u32 word = 0;
};
union WakeTimerHigh {
  static constexpr u64 offset = 4;
  u32 word = 0;
  Field32<0, 21> bits;
};
union WakeTimerControl {
  static constexpr u64 offset = 8;
  u32 word = 0;
  Bit32<0> is_armed;
};

u64 threshold(const ZLKService& service, const char* milliseconds) {
  return u64{find_u32(service, milliseconds, 0)} * 1000;
}
}  // namespace

bool PYXExpert::handlePrePowerEnable() { return KSQ_dev_map_registers(&wake_timer_window) == KSQ_ST_OK; }

void PYXExpert::start_power_management() {
  setWorkloop(ZLKWorkloop::create("pyxexpert"));
  is_power_managed_ = is_flag_set(*this, "support-power-manage") && role().location == 0;
  display_uses_power_hook = is_power_managed_;
  if (is_flag_set(*this, "support-retention-default")) policy_.mode_in_use = kRetentionMode;
  if (is_power_managed_) {
    policy_.sleep_threshold = threshold(*this, "s2r-threshold");
    policy_.gate_threshold = threshold(*this, "pg-threshold");
    const auto handle = [](void* context, const KSQ_power_change& change) {
      static_cast<PYXExpert*>(context)->handle_host_power_change(change);
    };
    if (_ksq_power_register_ap_callback(handle, this) != KSQ_ST_OK)
      ZLKPanic("PYXExpert failed register AP power state callback");
  }
  if (!handlePrePowerEnable()) ZLKPanic("PYXExpert failed handlePrePowerEnable()");
  // Unlike KSQ_power_enable(), this keeps the initial power hold, which is released at the end of this function.
  if (!is_flag_set(*this, "custom-power-init")) KSQ_require(_ksq_power_start(kPowerThreadStackSize));
  _ksq_power_set_platform_mode(is_power_managed_ ? u32{KSQ_PLATFORM_IDLE_AS_SLEEP} : policy_.mode_in_use);
  _ksq_power_set_idle_timeout(threshold(*this, "nap-threshold"));
  if (is_flag_set(*this, "require-sleep-mode-retention")) _ksq_power_set_mode2();
  _ksq_power_hold_update(false);
}

bool PYXExpert::handlePowerStateChange(const ZLKPowerSource& source, const ZLKPowerStates& states, void*) {
  constexpr u32 kGroup = 6, kMask = 0x30;
  if (source.kind != ZLKPowerSource::local || states.next != KSQ_POWER_ON) return true;
  const IoStatus status = setInterruptRoute(kGroup, kMask, true);
  routes_.restore(*comms_);  // for hardware that has kept its power, such as the display's controller
  return status == IoStatus::ok;
}

IoStatus PYXExpert::requestPowerAssertion(bool hold, ZLKService& service) {
  if (!is_power_managed_) return IoStatus::unsupported;
  return getWorkloop()->runAction([&] {
    trace_.record(PowerTrace::kHoldRequest, hold, reinterpret_cast<u64>(&service), 0);
    if (hold) {
      power_clients_.push_back(&service);
    } else {
      const auto held = std::ranges::find(power_clients_, &service);
      if (held == power_clients_.end()) return IoStatus::bad_argument;
      power_clients_.erase(held);
    }
    choose_platform_mode();
    return IoStatus::ok;
  });
}

void PYXExpert::choose_platform_mode() {
  const u32 mode = power_clients_.empty()
                       ? policy_.idle_mode(_ksq_timer_ticks_to_us(wake_deadline_), pyx_time_now_us())
                       : policy_.mode_in_use;
  _ksq_power_set_platform_mode(mode);
  trace_.record(PowerTrace::kModeChange, power_clients_.size(), mode, _ksq_power_get_platform_mode());
}

// Holds a power assertion while the host is awake, because the host may need the coprocessor at any time.
void PYXExpert::handle_host_power_change(const KSQ_power_change& change) {
  const bool is_on = change.is_power_up();
  if ((!is_on && !change.begins_sleep) || is_on == holds_for_host_) return;
  ignore(requestPowerAssertion(is_on, *this));
  holds_for_host_ = is_on;
}

IoStatus PYXExpert::armWakeTimer(u64 deadline) {
  return getWorkloop()->runAction([&] {
    if (deadline <= pyx_time_now_ticks()) return IoStatus::bad_argument;
    wake_deadline_ = deadline;
    write(wake_timer_window, WakeTimerLow{static_cast<u32>(deadline)});
    WakeTimerHigh high;
    high.bits = static_cast<u32>(deadline >> 32);
    write(wake_timer_window, high);
    write(wake_timer_window, WakeTimerControl{1});
    return IoStatus::ok;
  });
}

u64 PYXExpert::getWakeDeadline() {
  return getWorkloop()->runAction([&] { return wake_deadline_; });
}

void PYXExpert::disarmWakeTimer() {
  getWorkloop()->runAction([&] { write(wake_timer_window, WakeTimerControl{0}); });
}

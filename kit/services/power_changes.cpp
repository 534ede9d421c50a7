#include "kernel/protocol/power_state.h"
#include "kit/log.h"
#include "kit/services/service.h"

void ZLKService::powerStateChange(const ZLKPowerSource& source, const ZLKPowerStates& states, void* context) {
  log_lifecycle("powerStateChange:%d,%d,%d,%p", source.kind, states.current, states.next, context);
  const auto notify_children = [&] {
    applyToRelations([&](ZLKService& child) { child.powerStateChange(source, states, context); }, kChildren);
  };
  const bool goes_up = states.next == KSQ_POWER_ON;
  if (!goes_up) notify_children();
  __atomic_store_n(&has_changed_power_, false, __ATOMIC_RELEASE);
  if (!handlePowerStateChange(source, states, context)) {
    const auto workloop = getWorkloop();
    workloop->runAction([&] {
      while (!has_changed_power_) ignore(workloop->sleep(&has_changed_power_));
    });
  }
  if (goes_up) notify_children();
}

void ZLKService::power_state_change_done() {
  getWorkloop()->runAction([this] { has_changed_power_ = true; });
  ZLKWorkloop::wakeup(&has_changed_power_);
}

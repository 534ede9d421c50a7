#include "kit/system/platform_expert.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "kernel/assert.h"
#include "kit/log.h"
#include "kit/work/shared_workloops.h"

u32 power_state_bit(u32 state) {
  constexpr u32 kUnused = 2;
  constexpr u32 kStates[] = {KSQ_POWER_OFF,
                             kUnused,
                             KSQ_POWER_SLEEP_UNREACHABLE,
                             KSQ_POWER_DEEP_SLEEP_UNREACHABLE,
                             KSQ_POWER_DEEP_SLEEP,
                             KSQ_POWER_SLEEP,
                             KSQ_POWER_NAP,
                             KSQ_POWER_QUIESCED,
                             KSQ_POWER_ON};
  // All other states share one further bit.
  return 1u << (std::ranges::find(kStates, state) - std::begin(kStates));
}

bool ZLKPlatformExpert::start(ZLKService* provider) {
  zlk_log(kLogInfo, "%s::%s", class_name(), "start");
  if (!ZLKService::start(provider) || !handleStart(provider)) return false;
  local_mask_ = static_cast<u32>(get_number("power_state_msg_mask", 0));
  const auto remote = getPropertyByName("remote_power_msg_mask");
  remote_masks_ = _ZLKDynamicCast<ZLKDictionary>(remote);
  if (const auto mask = _ZLKDynamicCast<ZLKNumber>(remote))
    remote_masks_ = ZLKDictionary::withObjects({{ZLKNumber::withNumber(0), mask}});
  register_power_callbacks();
  if (const auto workloops = getPropertyByName("workloops")) {
    const auto definitions = _ZLKDynamicCast<ZLKArray>(workloops);
    ZLK_ASSERT(definitions, "nullptr != workloops");
    define_workloops(definitions);
  }
  registerService();
  return true;
}

// Runs on the thread "power", which acknowledges the new power state when this function returns. Notifies services of
// the states that are selected by the properties "power_state_msg_mask" and "remote_power_msg_mask"
// (platform_expert.h), and always when the coprocessor begins to sleep. If a change passes through states that are not
// selected, services see it as a single change.
template <ZLKPowerSource::Kind kind>
void ZLKPlatformExpert::on_power_changed(void* context, const KSQ_power_change& change) {
  constexpr bool is_local = kind == ZLKPowerSource::local;
  auto* const expert = static_cast<ZLKPlatformExpert*>(context);
  const ZLKPowerSource source{kind, change.route};
  const auto is_chosen = [mask = expert->mask(source)](u32 state) { return mask & power_state_bit(state); };
  u32& known = is_local ? expert->reported_local_state_ : expert->reported_remote_states_[change.route];
  if (is_chosen(change.from)) known = change.from;
  if (!known || !(is_chosen(change.to) || (is_local && change.begins_sleep))) return;
  if (known == change.to && change.from != change.to) return;
  expert->powerStateChange(source, {std::exchange(known, change.to), change.to}, expert);
}

void ZLKPlatformExpert::register_power_callbacks() {
  if (getPropertyByName("register_local_power").get() != ZLKFalse())
    KSQ_require(_ksq_power_register_sleep_callback(on_power_changed<ZLKPowerSource::local>, this));
  const auto remote = getPropertyByName("register_remote_power");
  if (remote.get() == ZLKFalse()) return;
  const auto routes = _ZLKDynamicCast<ZLKArray>(remote);
  const auto callback = on_power_changed<ZLKPowerSource::remote>;
  if (!routes) {
    KSQ_require(_ksq_power_register_route_callback(0, callback, this));
    return;
  }
  for (const auto& route : *routes)
    if (const auto* const number = _ZLKDynamicCast<ZLKNumber>(route.get()))
      KSQ_require(_ksq_power_register_route_callback(static_cast<u32>(number->getValue()), callback, this));
    else
      zlk_log(kLogErrors, "%s remotePowerCB, invalid parameter", class_name());
}

u32 ZLKPlatformExpert::mask(const ZLKPowerSource& source) const {
  if (source.kind == ZLKPowerSource::local) return local_mask_;
  if (!remote_masks_) return 0;
  const auto* const mask = _ZLKDynamicCast<ZLKNumber>(remote_masks_->findValue(ZLKNumber(source.route)));
  return mask ? static_cast<u32>(mask->getValue()) : 0;
}

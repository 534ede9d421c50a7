#include "sense/variants/first_generation/orvane/saturation.h"

#include <utility>

#include "sense/optical/switching/acquisition_mode.h"
#include "sense/platform/timebase.h"

namespace {
// Calls `function` for every entry of each pattern that the sequence uses.
template <typename Function>
void for_each_pattern_entry(const FrontEndRegisters& registers, Function function) {
  u32 visited = 0;
  const u32 positions = registers.get(kOrvaneSequenceLength) + 1u;
  for (u32 position = 0; position < positions; ++position) {
    const u32 pattern = registers.get(orvane_pattern_at_position(position));
    if (visited & 1u << pattern) continue;
    visited |= 1u << pattern;
    const u32 entries = registers.get(kOrvanePatternLength, pattern) + 1u;
    for (u32 entry = 0; entry < entries; ++entry)
      function(pattern, entry, registers.get(orvane_pattern_slot(entry), pattern));
  }
}
}  // namespace

void OrvaneSaturation::set_monitoring(bool on) {
  if (bool(registers_.get(kOrvaneSaturationMonitoring)) == on) return;
  registers_.set(kOrvaneSaturationMonitoring, on);
  if (on) switched_on_ = _ksq_timebase_now();
}

// Adapts the monitoring and the enabled pattern entries to the registers and settings, if these have changed.
void OrvaneSaturation::orvane_pri_enable_sync(bool measures) {
  const StateAtEnableSync now{registers_.version(), measures,           has_tripped_,
                              is_allowed,           has_own_monitoring, has_own_enables};
  if (now == last_enable_sync_state_) return;

  bool is_in_use = false;
  for_each_pattern_entry(registers_, [&](u32 pattern, u32 entry, u32 slot) {
    const u32 is_monitored = registers_.get(orvane_slot_flag(0), slot);
    is_in_use |= is_monitored;
    if (has_own_enables) return;
    const u32 wanted = is_monitored | registers_.get(orvane_slot_flag(1), slot);
    if (registers_.get(orvane_pattern_enable(entry), pattern) != wanted)
      registers_.set(orvane_pattern_enable(entry), wanted, pattern);
  });
  if (!has_own_monitoring) set_monitoring(measures && is_in_use && !has_tripped_ && is_allowed);
  // Not the latest state, since the host can change registers during this call.
  last_enable_sync_state_ = now;
}

bool OrvaneSaturation::is_saturation_expected(u64 time) const {
  constexpr u64 kSettlingTime = 283'200;
  return switched_on_ && !has_tripped_ &&
         (!registers_.get(kOrvaneSaturationMonitoring) || time <= switched_on_ + kSettlingTime);
}

void OrvaneSaturation::update(bool has_monitored_slot, bool measures) {
  const u32 count = errors_.log[kMonitoredSlotSaturations];
  // Not `!=`: the count also changes when the host clears the log.
  const bool is_saturated = count > std::exchange(counted_, count);
  if (registers_.get(kOrvaneLockOut)) {
    if (has_monitored_slot) orvane_pri_control_event(false);
    orvane_pri_sat_monitor_reset();
    return;
  }
  if (trips)
    orvane_pri_sat_monitor(is_saturated, measures);
  else
    orvane_pri_control_event(is_saturated);
}

// Switches the lights of the watched slots off after too many saturated frames within a period.
void OrvaneSaturation::orvane_pri_sat_monitor(bool is_saturated, bool measures) {
  if (!measures || !registers_.get(kOrvaneSaturationMonitoring)) return;
  const bool is_too_much = history_.add(is_saturated, registers_.get(kOrvanePeriod) + 1u, limits);
  orvane_pri_control_event(is_saturated);
  if (!is_too_much || has_tripped_) return;
  has_tripped_ = true;
  ++errors_.statistics[kLedCutoffs];
  tripped_at_ = microseconds_now();
}

void OrvaneSaturation::orvane_pri_control_event(bool is_saturated) {
  if (std::exchange(is_reported_, is_saturated) != is_saturated && on_changed)
    on_changed(_ksq_timebase_now(), is_saturated);
}

CommStatus OrvaneSaturation::release_lockout(u32 mode) {
  if (is_blocked) return CommStatus::failed;
  if (has_tripped_) {
    ++errors_.statistics[kLedRestorations];
    ++errors_.statistics[kLedCutoffsByDuration + optical_off_time_bucket(microseconds_now() - tripped_at_)];
  }
  set_lockout_mode(mode);
  return CommStatus::ok;
}

void OrvaneSaturation::set_lockout_mode(u32 mode) {
  registers_.set(kOrvaneLockOut, mode == kLedsStayOn);
  mode_ = static_cast<u8>(mode);
  if (mode == kLedsStayOn) has_tripped_ = false;
}

#include "hub/framework/power/state_time.h"

#include <utility>

#include "hub/framework/log.h"
#include "hub/framework/time.h"
#include "kernel/host/io_reporting.h"

void HMXStateTime::add_elapsed_time() {
  const u64 now = HMX_get_time();
  states_[current_].time += now - last_change_;
  last_change_ = now;
}

void _hmx_state_time_reset(HMXStateTime& times) {
  const LockGuard guard(times.lock_);
  times.states_ = {};
  times.last_change_ = HMX_get_time();
  times.states_[times.current_].entries = 1;
}

void _hmx_state_time_accumulate(HMXStateTime& times, u32 state) {
  if (state >= times.states_.size()) HMX_assert_fail(state);
  const LockGuard guard(times.lock_);
  times.add_elapsed_time();
  if (std::exchange(times.current_, state) != state) ++times.states_[state].entries;
}

HMXStateTime::State HMXStateTime::read(u32 state) {
  if (state >= states_.size()) HMX_assert_fail(state);
  const LockGuard guard(lock_);
  add_elapsed_time();
  const auto [time, entries] = states_[state];
  return {wraps_ ? static_cast<u32>(time) : time, entries};
}

IoStatus HMXStateTime::report(const char* name, u64 id, const char* group) {
  constexpr static const char* kStates[] = {"OFF", "ON"};
  constexpr u64 kMicroseconds = 0x0100'0079'0000'0000;
  const KSQ_ioreport_channel channel{.id = id,
                                     .name = name,
                                     .group = group,
                                     .category = 2,
                                     .unit = kMicroseconds,
                                     .count = std::size(kStates),
                                     .kind = kIoReportState,
                                     .provider = {},
                                     .context = nullptr,
                                     .element_names = kStates,
                                     .element_name_count = std::size(kStates)};
  const auto read = [](void* log, u32 state, u64* entries) -> u64 {
    const State spent = static_cast<HMXStateTime*>(log)->read(state);
    *entries = spent.entries;
    return spent.time;
  };
  const KSQ_status status = _ksq_ioreport_add_state(&channel, read, this);
  return KSQ_ST_IS_ERROR(status) ? HMX_failure(IoStatus::error) : IoStatus::ok;
}

#include "sense/platform/watchdog.h"

#include <algorithm>

#include "kernel/core/interrupts.h"
#include "kernel/crash.h"
#include "kernel/devices/device.h"
#include "kernel/devices/interrupt_lines.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"

WatchdogStatistics wdg_statistics;

namespace {
union TimerControl {
  static constexpr u64 offset = 0;
  u32 word = 0;
  Field32<0, 11> rate;
  Bit32<16> runs;
};
using TimerAcknowledgeRegister = WordRegister<4>;

struct Watchdog {
  u32 limit;
  bool is_armed;
  volatile u32 count;
  char name[9];
  void (*expired)(u32 id);
};
Watchdog records[kMaxWatchdogs];
u32 registered;
bool is_ready;

// The timer only runs while a watchdog is armed, since it wakes the core.
void start_or_stop_timer() {
  const bool is_needed = std::ranges::any_of(records, &Watchdog::is_armed);
  modify<TimerControl>(watchdog_timer, [is_needed](TimerControl& timer) { timer.runs = is_needed; });
}

bool start() {
  if (KSQ_dev_map_registers(&watchdog_timer) != KSQ_ST_OK) return false;
  comm_counters_set_region(kWatchdogCounters, wdg_statistics.totals);
  comm_counters_set_region(kWatchdogExpiries, wdg_statistics.of_each);
  KSQ_interrupt_attach(
      watchdog_timer_line, [](void*) { wdg_check_timer(); }, nullptr);
  modify<TimerControl>(watchdog_timer, [](TimerControl& timer) { timer.word |= 0xCCC; });
  start_or_stop_timer();  // if only this image has restarted, the timer still runs
  ignore(KSQ_interrupt_enable(watchdog_timer_line));
  is_ready = true;
  return true;
}
}  // namespace

REGISTER_START(watchdog, start);

u32 wdg_register(const wdg_config* config) {
  if (!is_ready || registered == kMaxWatchdogs) {
    ++wdg_statistics.totals.refusals;
    return kNoWatchdog;
  }
  Watchdog& record = records[registered];
  record = {.limit = config->limit,
            .is_armed = false,
            .count = 0,
            .name = {},
            .expired = config->expired ? config->expired : wdg_timeout_default};
  std::ranges::copy(config->name, record.name);
  return registered++;
}

void wdg_set_active(u32 id, u32 on) {
  if (id >= registered || records[id].is_armed == bool(on)) return;
  const InterruptGuard guard;
  records[id].count = 0;
  records[id].is_armed = on;
  start_or_stop_timer();
}

void wdg_kick(u32 id) {
  if (id < registered) records[id].count = 0;
}

void wdg_check_timer() {
  write(watchdog_timer, TimerAcknowledgeRegister{1});
  for (u32 id = 0; id < registered; ++id) {
    Watchdog& record = records[id];
    if (!record.is_armed) continue;
    record.count = record.count + 1;
    if (record.count < record.limit) continue;
    record.count = 0;
    ++wdg_statistics.of_each.expiries[id];
    ++wdg_statistics.totals.expiries;
    record.expired(id);
  }
}

void wdg_timeout_default(u32 id) {
  if (id >= registered) KSQ_abort("[wdg]: non used or illegal watchdog[id=%d] triggered!", id);
  KSQ_abort("[wdg]: watchdog[id=%d, name = %s] time_out!", id, records[id].name);
}

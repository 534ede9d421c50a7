// Software watchdogs for continuous activities. An activity must reset its watchdog regularly; otherwise the watchdog
// expires.
#pragma once
#include "kernel/devices/window.h"

struct wdg_config {
  u32 limit;                // in tenths of a second
  void (*expired)(u32 id);  // called in interrupt context; null: stops the image
  char name[8];
};
constexpr u32 kNoWatchdog = ~0u, kMaxWatchdogs = 4;

extern struct WatchdogStatistics {
  struct {
    u32 expiries, refusals;
  } totals;
  struct {
    u32 expiries[kMaxWatchdogs], reserved[12];
  } of_each;
} wdg_statistics;
static_assert(sizeof wdg_statistics == 72);

u32 wdg_register(const wdg_config* config);  // returns the id; the watchdog is not armed yet
void wdg_set_active(u32 id, u32 on);
void wdg_kick(u32 id);
void wdg_check_timer();
[[noreturn]] void wdg_timeout_default(u32 id);

extern RegisterWindow watchdog_timer;  // defined by the image
extern const u32 watchdog_timer_line;

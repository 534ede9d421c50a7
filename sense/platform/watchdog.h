// Watches activities that go on by themselves: whoever makes progress kicks his watchdog, and one that was not kicked for
// its limit expires.
#pragma once
#include "kernel/devices/window.h"

struct wdg_config {
  u32 limit;                // ticks, of a tenth of a second
  void (*expired)(u32 id);  // in interrupt context; null: the image stops
  char name[8];
};
constexpr u32 kNoWatchdog = ~0u, kWatchdogs = 4;

extern struct WatchdogStatistics {
  struct {
    u32 expiries, refusals;
  } totals;
  struct {
    u32 expiries[kWatchdogs], reserved[12];
  } of_each;
} wdg_statistics;
static_assert(sizeof wdg_statistics == 72);

u32 wdg_register(const wdg_config* config);  // its id; it is not armed
void wdg_set_active(u32 id, u32 on);
void wdg_kick(u32 id);
void wdg_check_timer();
[[noreturn]] void wdg_timeout_default(u32 id);

extern RegisterWindow watchdog_timer;  // the image's
extern const u32 watchdog_timer_line;

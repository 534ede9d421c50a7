#include "sense/variants/first_generation/orvane/saturation.h"

#include "sense/optical/switching/acquisition_mode.h"
#include "sense/platform/timebase.h"
#include "sense/variants/first_generation/orvane/orvane_pri.h"
#include "sense/variants/first_generation/orvane/registers.h"
#include "sense/variants/first_generation/orvane/settings.h"

OrvaneSaturation orvane_pri_saturation;
void (*orvane_pri_event_hook)(u64 time, u8 on);

namespace {
constexpr u32 kTrips = 33, kReleases = 34, kDurations = 35;  // in the statistics

SaturationHistory history;
u64 tripped_at;
bool measures_always;
u8 last_event;

// Calls it with every entry of each pattern that the sequence uses.
template <typename Function>
void for_each_entry(Function function) {
  u32 seen = 0;
  const u32 positions = orvane_pri_registers.get(kOrvaneSequenceLength) + 1u;
  for (u32 position = 0; position < positions; ++position) {
    const u32 pattern = orvane_pri_registers.get(orvane_position(position));
    if (seen & 1u << pattern) continue;
    seen |= 1u << pattern;
    const u32 entries = orvane_pri_registers.get(kOrvanePatternLength, pattern) + 1u;
    for (u32 entry = 0; entry < entries; ++entry)
      function(pattern, entry, orvane_pri_registers.get(orvane_pattern_slot(entry), pattern));
  }
}

void set_monitoring(bool on) {
  if (bool(orvane_pri_registers.get(kOrvaneMonitoring)) == on) return;
  orvane_pri_registers.set(kOrvaneMonitoring, on);
  if (on) orvane_pri_saturation.switched_on = _ksq_timebase_now();
}

void sync_monitoring(bool is_in_use) {
  const OrvaneSaturation& saturation = orvane_pri_saturation;
  const bool is_wanted = is_in_use && !saturation.has_tripped && saturation.is_allowed;
  set_monitoring(_orvane_pri_state >= kOrvaneStarting && is_wanted);
}
}  // namespace

// Runs before every write-back, but only looks when something has changed.
void orvane_pri_enable_sync() {
  struct Seen {
    u32 version;
    OrvaneState state;
    bool has_tripped, is_allowed, monitoring, enables;
    bool operator==(const Seen&) const = default;
  };
  static Seen last;
  const auto seen = [] {
    return Seen{orvane_pri_registers.version(),    _orvane_pri_state,
                orvane_pri_saturation.has_tripped, orvane_pri_saturation.is_allowed,
                orvane_pri_overrides.monitoring,   orvane_pri_overrides.pattern_enables};
  };
  if (seen() == last) return;

  bool is_in_use = false;
  for_each_entry([&](u32 pattern, u32 entry, u32 slot) {
    const u32 is_watched = orvane_pri_registers.get(orvane_slot_flag(0), slot);
    is_in_use |= is_watched;
    if (orvane_pri_overrides.pattern_enables) return;
    const u32 wanted = is_watched | orvane_pri_registers.get(orvane_slot_flag(1), slot);
    if (orvane_pri_registers.get(orvane_pattern_enable(entry), pattern) != wanted)
      orvane_pri_registers.set(orvane_pattern_enable(entry), wanted, pattern);
  });
  if (!orvane_pri_overrides.monitoring) sync_monitoring(is_in_use);
  last = seen();
}

// Too many saturated frames within a while, and the lights of the watched slots go out.
void orvane_pri_sat_monitor(u32 increased) {
  OrvaneSaturation& saturation = orvane_pri_saturation;
  if (_orvane_pri_state < kOrvaneRunning || !orvane_pri_registers.get(kOrvaneMonitoring)) return;
  const u32 period = orvane_pri_registers.get(kOrvanePeriod) + 1u;
  const bool is_too_much = history.add(increased, period, saturation.limits);
  orvane_pri_control_event(increased);
  if (!is_too_much || saturation.has_tripped) return;
  saturation.has_tripped = true;
  ++orvane_pri_statistics[kTrips];
  tripped_at = microseconds_now();
}
void orvane_pri_sat_monitor_reset() { history.clear(); }

void orvane_pri_control_event(u32 on) {
  if (last_event == on) return;
  last_event = static_cast<u8>(on);
  if (orvane_pri_event_hook) orvane_pri_event_hook(_ksq_timebase_now(), last_event);
}

u32 orvane_pri_lockout_release(u32 mode) {
  if (orvane_pri_overrides.lock_out_blocked) return 1;
  if (orvane_pri_saturation.has_tripped) {
    ++orvane_pri_statistics[kReleases];
    ++orvane_pri_statistics[kDurations + optical_off_time_class(microseconds_now() - tripped_at)];
  }
  orvane_pri_lockout_mode_set(mode);
  return 0;
}

void orvane_pri_lockout_mode_set(u32 mode) {
  orvane_pri_registers.set(kOrvaneLockOut, mode == 1);
  orvane_pri_saturation.lock_out_mode = static_cast<u8>(mode);
  if (mode == 1) orvane_pri_saturation.has_tripped = false;
}

// In mode 0 the chip may not lock the watched lights out by itself.
u32 front_end_set_acquisition_mode(u8 mode) {
  if (mode > 2 || orvane_pri_lockout_release(mode == 0)) return 1;
  measures_always = mode == 1;
  return 0;
}
u8 front_end_acquisition_mode() {
  if (orvane_pri_saturation.lock_out_mode) return 0;
  return measures_always ? 1 : 2;
}

void front_end_allow_lights(bool on) { orvane_pri_saturation.is_allowed = on; }

// Handles saturation: too much light on the photodiodes. In slots that are watched, the chip then switches the LED
// off; this class decides when the chip may do so.
#pragma once
#include "sense/front_ends/saturation_history.h"
#include "sense/platform/comm_status.h"
#include "sense/variants/first_generation/orvane/errors.h"
#include "sense/variants/first_generation/orvane/registers.h"

class OrvaneSaturation {
 public:
  constexpr OrvaneSaturation(FrontEndRegisters& registers, OrvaneErrors& errors)
      : registers_(registers), errors_(errors) {}

  // Updates the registers for the monitoring and for the enabled entries of the scan patterns. Call before writing
  // changed registers to the chip. `measures`: whether the chip is measuring.
  void orvane_pri_enable_sync(bool measures);
  void update(bool has_monitored_slot,
              bool measures);  // call after the errors of each frame have been counted
  void orvane_pri_sat_monitor_reset() { history_.clear(); }
  // Returns whether saturation is normal at this time: shortly after the lights were switched on.
  bool is_saturation_expected(u64 time) const;
  bool is_monitored() const { return registers_.get(kOrvaneSaturationMonitoring); }

  // Whether the LEDs of watched slots stay on if there is too much light.
  enum LockoutMode : u8 { kLedsMayBeSwitchedOff = 0, kLedsStayOn = 1 };
  // Like set_lockout_mode(), but if too much light had switched the LEDs off, also counts in the statistics for how
  // long. Fails if the host has blocked changes of the mode (`is_blocked`).
  CommStatus release_lockout(u32 mode);
  void set_lockout_mode(u32 mode);  // a LockoutMode; others have the effect of kLedsMayBeSwitchedOff
  u8 mode() const { return mode_; }
  u32 saturated_frames() const { return history_.total(); }  // within `limits.window`

  // Settings that the host may override.
  bool is_allowed = true;           // whether the LEDs of watched slots may be on
  bool has_own_monitoring = false;  // the host controls the monitoring, not this class
  bool has_own_enables = false;     // the host selects the enabled entries of the scan patterns
  bool is_blocked = false;
  bool trips = false;  // whether too many saturated frames switch the lights off
  SaturationLimits limits{.window = 128, .limit = 1};
  void (*on_changed)(u64 time, u8 is_saturated) = nullptr;

 private:
  void orvane_pri_sat_monitor(bool is_saturated, bool measures);
  void orvane_pri_control_event(bool is_saturated);
  void set_monitoring(bool on);

  FrontEndRegisters& registers_;
  OrvaneErrors& errors_;
  SaturationHistory history_;
  u32 counted_ = 0;  // number of saturations that have been handled
  bool has_tripped_ = false, is_reported_ = false;
  u8 mode_ = 0;
  u64 switched_on_ = 0;  // in ticks: when the chip began to watch; 0: never
  u64 tripped_at_ = 0;   // in microseconds

  // The state at the last orvane_pri_enable_sync().
  struct StateAtEnableSync {
    u32 version;
    bool measures, has_tripped, is_allowed, has_own_monitoring, has_own_enables;
    bool operator==(const StateAtEnableSync&) const = default;
  };
  StateAtEnableSync last_enable_sync_state_{};
};

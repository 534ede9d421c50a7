// Tells whether the watch lies on skin. It lets gain control settle, looks for a pulse, and then watches the light until
// it doesn't fit any more.
#pragma once
#include "common/saturating.h"
#include "sense/skin_contact/contact/contact_checks.h"

struct ContactSettings {  // the host's
  enum Force : u8 { kNotForced, kAlways, kUnlessLightsDiffer, kOnce };
  u8 snapshot_mode = 0, light_debug_mode = 0;
  u8 force = kNotForced;
  u8 always_reports = 0;
  u8 cycles = 0;
  u16 cycle_frames = 0;
  u8 first_photodiode = 0, second_photodiode = 0;
  u8 checks_modulated = 0, uses_second = 0;
  u8 wanted_result = 0;  // once, whatever is measured
};

// What gain control and the front end do for the detector.
struct ContactFrontEnd {
  void (*tune)();             // look for the right gain again
  void (*modulate)(bool on);  // measure with modulated light
};

struct ContactFrame {
  enum Quality : u8 { kNothing, kMeasured, kConfigured };  // the last one: the settings have just changed
  Quality quality;
  ContactLight light;
  ContactChecks::Drive drive;
  bool is_modulated;
  bool is_clipped;  // and modulated
  bool gain_settles;
  Quality second_quality;
  ContactLight second;
  ContactChecks::Drive second_drive;
  bool is_second_clipped;
  struct Origin {           // for whoever looks into it
    u16 light, photodiode;  // a bit
  } origin{};
};

// How often gain control has not begun to look for the gain, and how often it took long.
struct ContactCounters {
  Saturating unsettled, slow;
};

class ContactDetector {
 public:
  enum Result : u8 { kOff = 0, kOn = 1, kUndecided = 255 };
  enum State : u8 { kIdle, kWaits, kSettles, kChecks, kWatches, kWatchesLong };

  ContactDetector(const ContactSettings& settings, const ContactFrontEnd& front_end)
      : settings_(settings), front_end_(front_end) {}

  void arm();  // begins anew with the next frame
  void disarm() { is_armed_ = false; }
  void step(const ContactFrame& frame);
  void end(Result result, u8 reason) {
    result_ = result;
    reason_ = reason;
  }
  void go_on() {  // as if nothing had been found yet
    is_armed_ = true;
    end(kUndecided, kNoReason);
  }

  Result result() const { return result_; }
  u8 reason() const { return reason_; }
  State last_state() const { return last_state_; }  // before it ended
  State state() const { return state_; }
  bool uses_second() const { return uses_second_; }  // measures the second photodiode, too
  const ContactFilter& filter() const { return filter_; }

  void write_snapshot(Writer& to, bool with_blanks) const;  // all that it has decided by

  bool wants_tuning = false;     // the host's: settle once more
  bool keeps_undecided = false;  // go on where settling would be next
  ContactCounters counters;

 private:
  enum Phase : u8 { kGainChanged = 1, kRestarts = 2 };

  void fr_druv_parser_reset();
  void begin(const ContactFrame& frame);
  void wait(const ContactFrame& frame);
  void settle(const ContactFrame& frame);
  void check(const ContactFrame& frame);
  void watch(const ContactFrame& frame);
  bool count_cycle();
  void fr_druv_rearm(State next, const ContactFrame& frame);
  void stop();
  void finish();

  Check fr_druv_evaluate(const ContactFrame& frame);
  Check evaluate_first(const ContactFrame& frame);
  Check evaluate_watched(const ContactFrame& frame);
  bool filter(const ContactFrame& frame, ContactPhase phase);
  void fr_druv_check_b(const ContactFrame& frame, Check level);
  bool second_fails(const ContactFrame& frame);

  const ContactSettings& settings_;
  const ContactFrontEnd front_end_;
  State state_ = kIdle, last_state_ = kIdle, after_wait_ = kSettles, after_settling_ = kChecks;
  u8 phase_ = 0;
  bool checks_modulated_ = false, uses_second_ = false;  // the host's options when the detection began
  bool is_armed_ = false, wants_modulation_ = false, saw_settling_ = false, rechecks_ = false;
  u8 retries_ = 0, frames_before_settling_ = 0, frames_settling_ = 0;
  u16 cycle_ = 0, watched_ = 0;
  Result result_ = kUndecided;
  u8 reason_ = kNoReason;
  ContactFilter filter_{false}, second_filter_{true};
  ContactChecks checks_, second_checks_;
  // Why the second one sees no skin. While it does, the first one may see too much light.
  static constexpr u8 kNotMeasured = 10;
  u8 second_reason_ = kNotMeasured;
};

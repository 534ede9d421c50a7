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
  void disarm() { now_.is_armed = false; }
  void step(const ContactFrame& frame);
  void end(Result result, u8 reason) {
    now_.result = result;
    now_.reason = reason;
  }
  void go_on() {  // as if nothing had been found yet
    now_.is_armed = true;
    end(kUndecided, kNoReason);
  }

  Result result() const { return now_.result; }
  u8 reason() const { return now_.reason; }
  State last_state() const { return last_state_; }  // before it ended
  State state() const { return now_.state; }
  bool uses_second() const { return now_.uses_second; }  // measures the second photodiode, too
  const ContactFilter& filter() const { return now_.filter; }

  void write_snapshot(Writer& to, bool with_blanks) const;  // all that it has decided by

  bool wants_tuning = false;     // the host's: settle once more
  bool keeps_undecided = false;  // go on where settling would be next
  ContactCounters counters;

 private:
  enum Phase : u8 { kGainChanged = 1, kRestarts = 2 };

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
  State last_state_ = kIdle;

  // From arm() on
  struct Detection {
    State state = kIdle, after_wait = kSettles, after_settling = kChecks;
    u8 phase = 0;
    bool checks_modulated = false, uses_second = false;  // the host's options when it began
    bool is_armed = false, wants_modulation = false, saw_settling = false, rechecks = false;
    u8 retries = 0, frames_before_settling = 0, frames_settling = 0;
    u16 cycle = 0, watched = 0;
    Result result = kUndecided;
    u8 reason = kNoReason;
    ContactFilter filter{false}, second_filter{true};
    ContactChecks checks, second_checks;
    // Why the second photodiode sees no skin. While it sees some, there may be too much light for the first one.
    u8 second_reason = kNotMeasured;
  } now_;
  static constexpr u8 kNotMeasured = 10;
};

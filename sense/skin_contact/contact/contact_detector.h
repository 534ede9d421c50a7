// Detects whether the watch touches skin. Waits until gain control has settled, checks the light for a pulse, and then
// monitors the light until it no longer looks like skin.
#pragma once
#include "common/saturating.h"
#include "sense/skin_contact/contact/contact_checks.h"

struct ContactSettings {  // set by the host
  enum ForcedContactMode : u8 { kNotForced, kAlways, kUnlessLightCheckFails, kOnce };
  u8 snapshot_mode = 0, light_debug_mode = 0;
  u8 force = kNotForced;
  u8 always_reports = 0;
  u8 cycles = 0;
  u16 cycle_frames = 0;
  u8 first_photodiode = 0, second_photodiode = 0;
  u8 checks_modulated = 0, uses_second_photodiode = 0;
  enum ForcedResult : u8 { kNoForcedResult, kForcedContact, kForcedNoContact };
  u8 forced_result = kNoForcedResult;  // replaces the result of one frame
};

// Functions of gain control and the front end for the detector.
struct ContactFrontEnd {
  void (*adjust_gain)();
  void (*modulate)(bool on);  // switches to modulated light
};

struct ContactFrame {
  enum Content : u8 {
    kNothing,
    kMeasured,
    kSettingsChanged
  };  // kSettingsChanged: the settings have just changed
  Content content;
  ContactLightLevels light;
  ContactChecks::LightSettings drive;
  bool is_modulated;
  bool is_clipped;  // whether samples were clipped; always false if the light is not modulated
  bool gain_settles;
  Content second_content;
  ContactLightLevels second;
  ContactChecks::LightSettings second_drive;
  bool is_second_clipped;
  struct MeasurementSource {  // for debugging
    u16 light, photodiode;    // bit masks, each with one set bit: the LED and the photodiode
  } origin{};
};

// Statistics about waiting for gain control. `unsettled`: how often it did not begin an adjustment, since none was
// necessary; `slow`: how often an adjustment took too long.
struct ContactCounters {
  SaturatingCounter unsettled, slow;
};

class ContactDetector {
 public:
  enum Result : u8 { kOffSkin = 0, kOnSkin = 1, kUndecided = 255 };
  enum State : u8 { kIdle, kWaiting, kSettling, kChecking, kMonitoring, kLongTermMonitoring };

  ContactDetector(const ContactSettings& settings, const ContactFrontEnd& front_end)
      : settings_(settings), front_end_(front_end) {}

  void start() { last_state_ = kIdle; }  // called when the host begins to measure skin contact
  void arm();                            // restarts the detection with the next frame
  void disarm();                         // the next frame is the last one of the detection
  void abort();                          // ends the detection at once: the following frames have no result
  void step(const ContactFrame& frame);
  void end(Result result, u8 reason) {
    now_.result = result;
    now_.reason = reason;
  }
  void discard_result() {  // discards the result and continues
    now_.is_armed = true;
    end(kUndecided, kNoReason);
  }

  Result result() const { return now_.result; }
  u8 reason() const { return now_.reason; }
  State final_state() const { return last_state_; }  // the state before the detection ended
  State state() const { return now_.state; }
  bool uses_second_photodiode() const { return now_.uses_second_photodiode; }
  const ContactFilter& filter() const { return now_.filter; }

  void write_snapshot(Writer& to, bool with_flicker) const;  // writes all data on which the decision is based

  bool is_tuning_requested = false;  // set by the host to request a new adjustment of the gain
  // Set by the host: if the range check requests another adjustment of the gain, the detector keeps the gain, and the
  // result remains undecided.
  bool keeps_undecided_result = false;
  ContactCounters counters;

 private:
  enum FrameEvent : u8 { kGainChanged = 1, kRestarted = 2 };

  void begin(const ContactFrame& frame);
  void wait(const ContactFrame& frame);
  void wait_for_gain_control(const ContactFrame& frame);
  void check(const ContactFrame& frame);
  void monitor_contact(const ContactFrame& frame);
  bool advance_cycle();
  void fr_druv_rearm(State next, const ContactFrame& frame);
  void stop();
  void finish();

  ContactCheckResult fr_druv_evaluate(const ContactFrame& frame);
  ContactCheckResult evaluate_contact_check(const ContactFrame& frame);
  ContactCheckResult evaluate_contact_monitoring(const ContactFrame& frame);
  bool filter(const ContactFrame& frame, ContactCheckPhase phase);
  void fr_druv_check_b(const ContactFrame& frame, ContactCheckResult level);
  bool second_photodiode_detects_no_skin(const ContactFrame& frame);

  const ContactSettings& settings_;
  const ContactFrontEnd front_end_;
  State last_state_ = kIdle;

  // State since arm().
  struct Detection {
    State state = kIdle, after_wait = kSettling, after_settling = kChecking;
    u8 phase = 0;
    u8 postponed = 0;                      // the `phase` of frames that could not be compared with later ones
    ContactChecks::LightSettings drive{};  // of the latest frame
    bool checks_modulated = false, uses_second_photodiode = false;  // copied from `settings_` by arm()
    bool is_armed = false, requests_modulation = false, saw_settling = false, rechecks = false;
    u8 retries = 0, frames_before_settling = 0, frames_settling = 0;
    u16 cycle = 0, watched = 0;
    Result result = kUndecided;
    u8 reason = kNoReason;
    ContactFilter filter{false}, second_filter{true};
    ContactChecks checks, second_checks;
    // Why the second photodiode detects no skin, or kNoReason if it detects skin or has not been checked yet. While it
    // is kNoReason, too much light for the first photodiode does not end the contact.
    u8 second_reason = kNoReason;
  } now_;
  static constexpr u8 kNotMeasured = 10;
};

#include "sense/skin_contact/contact/contact_detector.h"

#include <new>
#include <utility>

#include "sense/skin_contact/contact/contact_limits.h"

void ContactDetector::arm() {
  new (&now_) Detection();  // constructed in place, since a copy would be too large for the stack
  now_.is_armed = true;
  now_.checks_modulated = settings_.checks_modulated;
  now_.uses_second_photodiode = settings_.uses_second_photodiode;
  is_tuning_requested = false;
}

void ContactDetector::disarm() {
  now_.is_armed = false;
  if (!kContactLimits.evaluates_last_frame) abort();
}

void ContactDetector::abort() {
  now_.is_armed = false;
  now_.state = kIdle;
}

void ContactDetector::step(const ContactFrame& frame) {
  if (frame.content == ContactFrame::kNothing) return;
  const bool may_end = settings_.force == ContactSettings::kNotForced ||
                       (settings_.force == ContactSettings::kOnce && kContactLimits.ends_when_forced_once);
  if (frame.content == ContactFrame::kSettingsChanged && now_.is_armed && may_end) {
    now_.is_armed = false;
    end(kOffSkin, kContactEndForced);
    return;
  }
  end(kUndecided, now_.reason);
  if (now_.state == kIdle) {
    now_.phase = 0;
    if (!now_.is_armed) return;
    begin(frame);
  }
  switch (now_.state) {
    case kIdle: break;
    case kWaiting: wait(frame); break;
    case kSettling: wait_for_gain_control(frame); break;
    case kChecking: check(frame); break;
    case kMonitoring:
    case kLongTermMonitoring: monitor_contact(frame); break;
  }
  if (now_.result == kOffSkin) finish();
}

void ContactDetector::begin(const ContactFrame& frame) {
  now_.state = frame.is_modulated ? kWaiting : kSettling;
  now_.requests_modulation = false;
  now_.after_wait = kSettling;
  now_.after_settling = kChecking;
  now_.phase = kGainChanged | kRestarted;
  now_.postponed = 0;
  now_.cycle = 0;
  now_.saw_settling = now_.rechecks = false;
  now_.retries = now_.frames_before_settling = now_.frames_settling = 0;
}

// Waits until the front end has changed between plain and modulated light.
void ContactDetector::wait(const ContactFrame& frame) {
  constexpr u8 kMaxRetries = 6;
  if (frame.is_modulated != now_.requests_modulation && now_.retries < kMaxRetries) {
    front_end_.modulate(now_.requests_modulation);
    ++now_.retries;
    return;
  }
  now_.retries = 0;
  now_.state = now_.after_wait;
  now_.phase = now_.state == kChecking ? kGainChanged | kRestarted : kRestarted;
  if (now_.state == kSettling) front_end_.adjust_gain();
}

// Waits until gain control has finished its adjustment. If none begins within a few frames, none is necessary.
void ContactDetector::wait_for_gain_control(const ContactFrame& frame) {
  constexpr u8 kMaxFramesBefore = 3, kMaxFrames = 24;
  now_.phase = 0;
  if (frame.gain_settles) {
    if (!std::exchange(now_.saw_settling, true) || now_.frames_settling == kMaxFrames) return;
    if (++now_.frames_settling + now_.frames_before_settling == kMaxFrames) ++counters.slow;
    return;
  }
  if (!now_.saw_settling) {
    now_.saw_settling = ++now_.frames_before_settling >= kMaxFramesBefore;
    if (now_.saw_settling) ++counters.unsettled;
    return;
  }
  now_.saw_settling = false;
  now_.frames_before_settling = now_.frames_settling = 0;
  now_.phase = kGainChanged | kRestarted;
  if (now_.checks_modulated && now_.after_settling == kChecking) {
    now_.requests_modulation = true;
    now_.state = kWaiting;
    now_.after_wait = kChecking;
  } else {
    now_.state = now_.after_settling;
  }
}

void ContactDetector::stop() {
  last_state_ = now_.state;
  now_.result = kOffSkin;
  now_.state = kIdle;
}

void ContactDetector::finish() {
  now_.is_armed = false;
  now_.reason = now_.checks.reason();
  if (settings_.force == ContactSettings::kAlways ||
      settings_.force == ContactSettings::kUnlessLightCheckFails)
    discard_result();
  if (settings_.cycles) now_.reason = kCycleEnded;
}

void ContactDetector::check(const ContactFrame& frame) {
  const bool ignores_failures = settings_.cycles || settings_.force == ContactSettings::kAlways ||
                                settings_.force == ContactSettings::kUnlessLightCheckFails;
  const ContactCheckResult found = fr_druv_evaluate(frame);
  now_.phase = 0;
  if (found == ContactCheckResult::next || (found == ContactCheckResult::failed && ignores_failures)) {
    now_.result = kOnSkin;
    now_.reason = kNoReason;
    now_.state = kMonitoring;
    now_.phase = kGainChanged;
    now_.watched = 0;
  } else if (found == ContactCheckResult::failed) {
    stop();
  }
}

bool ContactDetector::advance_cycle() {
  if (++now_.cycle < settings_.cycle_frames) return false;
  now_.cycle = 0;
  return true;
}

void ContactDetector::fr_druv_rearm(State next, const ContactFrame& frame) {
  if (frame.is_modulated) {
    now_.requests_modulation = false;
    now_.state = kWaiting;
    now_.after_wait = kSettling;
  } else {
    now_.state = kSettling;
    front_end_.adjust_gain();
  }
  now_.after_settling = next;
  now_.phase = kGainChanged | kRestarted;
}

void ContactDetector::monitor_contact(const ContactFrame& frame) {
  constexpr u16 kFramesWithModulation = 160;
  const State state = now_.state;
  const ContactCheckResult found = fr_druv_evaluate(frame);
  now_.phase = 0;
  const bool is_forced = settings_.force == ContactSettings::kAlways ||
                         settings_.force == ContactSettings::kUnlessLightCheckFails;
  if (is_forced && found == ContactCheckResult::failed) {
    now_.result = kOffSkin;
    return;
  }
  if (is_tuning_requested) {
    is_tuning_requested = false;
    fr_druv_rearm(state, frame);
    return;
  }
  if (settings_.cycles) {
    if (advance_cycle()) {
      stop();
      return;
    }
    if (found != ContactCheckResult::next) return;
  }
  if (found == ContactCheckResult::failed) {
    stop();
    return;
  }
  if (found == ContactCheckResult::next) now_.state = kLongTermMonitoring;
  if (found == ContactCheckResult::readjust_gain && !keeps_undecided_result) {
    fr_druv_rearm(state, frame);
    return;
  }
  if (found == ContactCheckResult::undecided && state == kMonitoring && now_.checks_modulated &&
      frame.is_modulated && now_.watched >= kFramesWithModulation) {
    now_.requests_modulation = false;
    now_.state = kWaiting;
    now_.after_wait = kMonitoring;
  }
}

// Checks the light by the criteria of the current state.

ContactCheckResult ContactDetector::fr_druv_evaluate(const ContactFrame& frame) {
  // Gain control can adjust the LED at any time. The light can then not be compared with its previous level.
  if (std::exchange(now_.drive, frame.drive) != frame.drive) now_.phase |= kGainChanged | kRestarted;
  return now_.state == kChecking ? evaluate_contact_check(frame) : evaluate_contact_monitoring(frame);
}

bool ContactDetector::filter(const ContactFrame& frame, ContactCheckPhase phase) {
  if (now_.phase & kRestarted) now_.filter.restart(frame.light);
  return now_.filter.add(frame.light, phase == ContactCheckPhase::checking);
}

ContactCheckResult ContactDetector::evaluate_contact_check(const ContactFrame& frame) {
  constexpr ContactCheckPhase kPhase = ContactCheckPhase::checking;
  const u32 signal = frame.light.signal();
  if (now_.phase & kGainChanged &&
      now_.checks.fr_druv_drive_check(signal, frame.drive) == ContactCheckResult::failed)
    return ContactCheckResult::failed;
  const bool is_ready = filter(frame, kPhase);
  if (now_.checks.fr_druv_drop_check(signal, now_.filter.level()) == ContactCheckResult::failed)
    return ContactCheckResult::failed;
  if (!is_ready) return ContactCheckResult::undecided;
  if (now_.checks.fr_druv_drive_check_tolerant(signal, frame.drive, kPhase) == ContactCheckResult::failed ||
      now_.checks.fr_druv_acdc_check(frame.drive.gain, now_.filter, kPhase) == ContactCheckResult::failed)
    return ContactCheckResult::failed;
  return ContactCheckResult::next;
}

ContactCheckResult ContactDetector::evaluate_contact_monitoring(const ContactFrame& frame) {
  constexpr u16 kLongEnough = 480;
  const ContactCheckPhase phase =
      now_.state == kMonitoring ? ContactCheckPhase::monitoring : ContactCheckPhase::long_term_monitoring;
  const u32 signal = frame.light.signal();
  if (now_.state == kMonitoring) {
    if (now_.phase & kGainChanged && !now_.rechecks) now_.watched = 0;
    ++now_.watched;
  }
  const bool is_too_much = now_.second_reason != kNoReason && now_.checks.has_too_much_light({16, 40});
  const ContactCheckResult level = is_too_much
                                       ? ContactCheckResult::failed
                                       : now_.checks.fr_druv_level_check(frame.light, frame.is_clipped);
  fr_druv_check_b(frame, level);
  if (level == ContactCheckResult::failed) return ContactCheckResult::failed;
  if (level == ContactCheckResult::undecided || frame.gain_settles) {  // the light cannot be compared yet
    now_.postponed |= now_.phase;
    if (level == ContactCheckResult::undecided && !now_.checks.must_readjust_gain())
      return ContactCheckResult::undecided;
    now_.rechecks = true;
    return ContactCheckResult::readjust_gain;
  }
  now_.phase |= std::exchange(now_.postponed, u8{0});
  if (level == ContactCheckResult::next) now_.phase |= kRestarted;
  if (now_.phase & kGainChanged && std::exchange(now_.rechecks, false) &&
      now_.checks.fr_druv_drive_check(signal, frame.drive) == ContactCheckResult::failed)
    return ContactCheckResult::failed;
  const ContactCheckResult range = now_.checks.fr_druv_range_check(frame.light);
  if (range == ContactCheckResult::failed) return ContactCheckResult::failed;
  if (range == ContactCheckResult::readjust_gain) {
    now_.rechecks = true;
    return ContactCheckResult::readjust_gain;
  }
  const bool is_ready = filter(frame, phase);
  if (now_.checks.fr_druv_drop_check(signal, now_.filter.level()) == ContactCheckResult::failed)
    return ContactCheckResult::failed;
  if (!is_ready) return ContactCheckResult::undecided;
  if (now_.checks.fr_druv_drive_check_tolerant(signal, frame.drive, phase) == ContactCheckResult::failed ||
      now_.checks.fr_druv_acdc_check(frame.drive.gain, now_.filter, phase) == ContactCheckResult::failed)
    return ContactCheckResult::failed;
  if (now_.state != kMonitoring || now_.watched < kLongEnough) return ContactCheckResult::undecided;
  now_.watched = 0;
  return ContactCheckResult::next;
}

// While there is too much light for the first photodiode, the second one may still detect skin.
void ContactDetector::fr_druv_check_b(const ContactFrame& frame, ContactCheckResult level) {
  if (!now_.uses_second_photodiode || frame.second_content != ContactFrame::kMeasured) {
    now_.second_reason = kNotMeasured;
    return;
  }
  if (now_.phase & kRestarted) now_.second_filter.restart(frame.second);
  if (level != ContactCheckResult::undecided) {
    now_.second_checks.clear();
    now_.second_filter.clear();
    now_.second_filter.update_level(frame.second);
    if (level != ContactCheckResult::failed) now_.second_reason = kNoReason;
  } else if (now_.second_reason == kNoReason && second_photodiode_detects_no_skin(frame)) {
    const u8 reason = now_.second_checks.reason();
    now_.second_reason = reason == kLampFlicker ? u8{kTooLittleVariation} : reason;
  }
}

bool ContactDetector::second_photodiode_detects_no_skin(const ContactFrame& frame) {
  const ContactCheckResult level =
      now_.second_checks.fr_druv_level_check(frame.second, frame.is_second_clipped);
  if (level == ContactCheckResult::undecided) return now_.second_checks.has_too_much_light({12, 30});
  const u32 signal = frame.second.signal();
  const bool is_ready = now_.second_filter.add(frame.second, false);
  return now_.second_checks.fr_druv_drop_check(signal, now_.second_filter.level()) ==
             ContactCheckResult::failed ||
         now_.second_checks.fr_druv_drive_check_tolerant(
             signal, frame.second_drive, ContactCheckPhase::monitoring) == ContactCheckResult::failed ||
         (is_ready &&
          now_.second_checks.fr_druv_acdc_check(frame.second_drive.gain, now_.second_filter,
                                                ContactCheckPhase::checking) == ContactCheckResult::failed);
}

void ContactDetector::write_snapshot(Writer& to, bool with_flicker) const {
  constexpr u8 kZeros[42] = {};
  enum Evaluation : u8 { kPending = 1, kFailed = 2, kPassed = 3 };
  u8 evaluation = kPending;
  if (now_.result == kOnSkin) evaluation = kPassed;
  if (now_.result == kOffSkin) evaluation = kFailed;
  for (const u8 byte :
       {u8{now_.result}, now_.reason, u8{now_.state}, evaluation, now_.phase, u8{now_.after_settling},
        u8{now_.after_wait}, u8{now_.requests_modulation}, now_.retries, u8{now_.is_armed}})
    to.write(byte);
  now_.filter.write_signal(to, true);
  now_.checks.write_limits(to);
  now_.checks.write_failure_counts(to);
  to.write(now_.watched);
  to.write(now_.checks.reason());
  now_.second_filter.write_signal(to, false);
  now_.second_checks.write_second_photodiode_counts(to);
  to.write(now_.second_reason);
  if (!with_flicker) return;
  to.write(kZeros, 18);
  now_.filter.write_flicker_signal(to, true);
  now_.second_filter.write_flicker_signal(to, false);
  to.write(kZeros, sizeof kZeros);
}

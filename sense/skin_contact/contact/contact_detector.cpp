#include "sense/skin_contact/contact/contact_detector.h"

#include <utility>

#include "sense/skin_contact/contact/contact_limits.h"

void ContactDetector::arm() {
  is_armed_ = true;
  checks_modulated_ = settings_.checks_modulated;
  uses_second_ = settings_.uses_second;
  end(kUndecided, kNoReason);
  state_ = kIdle;
  phase_ = 0;
  after_settling_ = kChecks;
  fr_druv_parser_reset();
}

void ContactDetector::fr_druv_parser_reset() {
  filter_.clear();
  second_filter_.clear();
  checks_.clear();
  second_checks_.clear();
  second_reason_ = kNotMeasured;
}

void ContactDetector::step(const ContactFrame& frame) {
  if (frame.quality == ContactFrame::kNothing) return;
  const bool may_end = settings_.force == ContactSettings::kNotForced ||
                       (settings_.force == ContactSettings::kOnce && kContactLimits.ends_when_forced_once);
  if (frame.quality == ContactFrame::kConfigured && is_armed_ && may_end) {
    is_armed_ = false;
    end(kOff, kForcedToEnd);
    return;
  }
  end(kUndecided, reason_);
  if (state_ == kIdle) {
    phase_ = 0;
    if (!is_armed_) return;
    begin(frame);
  }
  switch (state_) {
    case kIdle: break;
    case kWaits: wait(frame); break;
    case kSettles: settle(frame); break;
    case kChecks: check(frame); break;
    case kWatches:
    case kWatchesLong: watch(frame); break;
  }
  if (result_ == kOff) finish();
}

void ContactDetector::begin(const ContactFrame& frame) {
  state_ = frame.is_modulated ? kWaits : kSettles;
  wants_modulation_ = false;
  after_wait_ = kSettles;
  after_settling_ = kChecks;
  phase_ = kGainChanged | kRestarts;
  cycle_ = 0;
  saw_settling_ = rechecks_ = false;
  retries_ = frames_before_settling_ = frames_settling_ = 0;
}

// For the front end to change the kind of its light.
void ContactDetector::wait(const ContactFrame& frame) {
  constexpr u8 kMostRetries = 6;
  if (frame.is_modulated != wants_modulation_ && retries_ < kMostRetries) {
    front_end_.modulate(wants_modulation_);
    ++retries_;
    return;
  }
  retries_ = 0;
  state_ = after_wait_;
  phase_ = state_ == kChecks ? kGainChanged | kRestarts : kRestarts;
  if (state_ == kSettles) front_end_.tune();
}

// Gain control begins to look for the gain within a few frames, if it wants to at all.
void ContactDetector::settle(const ContactFrame& frame) {
  constexpr u8 kMostFramesBefore = 3, kMostFrames = 24;
  phase_ = 0;
  if (frame.gain_settles) {
    if (!std::exchange(saw_settling_, true) || frames_settling_ == kMostFrames) return;
    if (++frames_settling_ + frames_before_settling_ == kMostFrames) ++counters.slow;
    return;
  }
  if (!saw_settling_) {
    saw_settling_ = ++frames_before_settling_ >= kMostFramesBefore;
    if (saw_settling_) ++counters.unsettled;
    return;
  }
  saw_settling_ = false;
  frames_before_settling_ = frames_settling_ = 0;
  phase_ = kGainChanged | kRestarts;
  if (checks_modulated_ && after_settling_ == kChecks) {
    wants_modulation_ = true;
    state_ = kWaits;
    after_wait_ = kChecks;
  } else {
    state_ = after_settling_;
  }
}

void ContactDetector::stop() {
  last_state_ = state_;
  result_ = kOff;
  state_ = kIdle;
}

void ContactDetector::finish() {
  is_armed_ = false;
  reason_ = checks_.reason();
  if (settings_.force == ContactSettings::kAlways || settings_.force == ContactSettings::kUnlessLightsDiffer)
    go_on();
  if (settings_.cycles) reason_ = kCycleIsOver;
}

void ContactDetector::check(const ContactFrame& frame) {
  const bool ignores_failures = settings_.cycles || settings_.force == ContactSettings::kAlways ||
                                settings_.force == ContactSettings::kUnlessLightsDiffer;
  const Check found = fr_druv_evaluate(frame);
  phase_ = 0;
  if (found == Check::next || (found == Check::failed && ignores_failures)) {
    result_ = kOn;
    reason_ = kNoReason;
    state_ = kWatches;
    phase_ = kGainChanged;
    watched_ = 0;
  } else if (found == Check::failed) {
    stop();
  }
}

bool ContactDetector::count_cycle() {
  if (++cycle_ < settings_.cycle_frames) return false;
  cycle_ = 0;
  return true;
}

void ContactDetector::fr_druv_rearm(State next, const ContactFrame& frame) {
  if (frame.is_modulated) {
    wants_modulation_ = false;
    state_ = kWaits;
    after_wait_ = kSettles;
  } else {
    state_ = kSettles;
    front_end_.tune();
  }
  after_settling_ = next;
  phase_ = kGainChanged | kRestarts;
}

void ContactDetector::watch(const ContactFrame& frame) {
  constexpr u16 kFramesWithModulation = 160;
  const State state = state_;
  const Check found = fr_druv_evaluate(frame);
  phase_ = 0;
  const bool is_forced =
      settings_.force == ContactSettings::kAlways || settings_.force == ContactSettings::kUnlessLightsDiffer;
  if (is_forced && found == Check::failed) {
    result_ = kOff;
    return;
  }
  if (wants_tuning) {
    wants_tuning = false;
    return fr_druv_rearm(state, frame);
  }
  if (settings_.cycles) {
    if (count_cycle()) return stop();
    if (found != Check::next) return;
  }
  if (found == Check::failed) return stop();
  if (found == Check::next) state_ = kWatchesLong;
  if (found == Check::again && !keeps_undecided) return fr_druv_rearm(state, frame);
  if (found == Check::undecided && state == kWatches && checks_modulated_ && frame.is_modulated &&
      watched_ >= kFramesWithModulation) {
    wants_modulation_ = false;
    state_ = kWaits;
    after_wait_ = kWatches;
  }
}

// Whether the light fits

Check ContactDetector::fr_druv_evaluate(const ContactFrame& frame) {
  return state_ == kChecks ? evaluate_first(frame) : evaluate_watched(frame);
}

bool ContactDetector::filter(const ContactFrame& frame, ContactPhase phase) {
  if (phase_ & kRestarts) filter_.restart(frame.light);
  return filter_.add(frame.light, phase == ContactPhase::check);
}

Check ContactDetector::evaluate_first(const ContactFrame& frame) {
  constexpr ContactPhase kPhase = ContactPhase::check;
  const u32 signal = frame.light.signal();
  if (phase_ & kGainChanged && checks_.fr_druv_drive_check(signal, frame.drive) == Check::failed)
    return Check::failed;
  const bool is_ready = filter(frame, kPhase);
  if (checks_.fr_druv_drop_check(signal, filter_.level()) == Check::failed) return Check::failed;
  if (!is_ready) return Check::undecided;
  if (checks_.fr_druv_drive_check_tolerant(signal, frame.drive, kPhase) == Check::failed ||
      checks_.fr_druv_acdc_check(frame.drive.gain, filter_, kPhase) == Check::failed)
    return Check::failed;
  return Check::next;
}

Check ContactDetector::evaluate_watched(const ContactFrame& frame) {
  constexpr u16 kLongEnough = 480;
  const ContactPhase phase = state_ == kWatches ? ContactPhase::watch : ContactPhase::watch_long;
  const u32 signal = frame.light.signal();
  if (phase_ & kGainChanged) {
    if (rechecks_) {
      rechecks_ = false;
      if (checks_.fr_druv_drive_check(signal, frame.drive) == Check::failed) return Check::failed;
    } else if (state_ == kWatches) {
      watched_ = 0;
    }
  }
  if (state_ == kWatches) ++watched_;
  const bool is_too_much = second_reason_ != kNoReason && checks_.has_seen_too_much_light({16, 40});
  const Check level =
      is_too_much ? Check::failed : checks_.fr_druv_level_check(frame.light, frame.is_clipped);
  fr_druv_check_b(frame, level);
  if (level == Check::failed) return Check::failed;
  if (level == Check::undecided) return Check::undecided;
  if (level == Check::next) phase_ |= kRestarts;

  const Check range = checks_.fr_druv_range_check(frame.light);
  if (range == Check::failed) return Check::failed;
  if (range == Check::again) {
    rechecks_ = true;
    return Check::again;
  }
  const bool is_ready = filter(frame, phase);
  if (checks_.fr_druv_drop_check(signal, filter_.level()) == Check::failed) return Check::failed;
  if (!is_ready) return Check::undecided;
  if (checks_.fr_druv_drive_check_tolerant(signal, frame.drive, phase) == Check::failed ||
      checks_.fr_druv_acdc_check(frame.drive.gain, filter_, phase) == Check::failed)
    return Check::failed;
  if (state_ != kWatches || watched_ < kLongEnough) return Check::undecided;
  watched_ = 0;
  return Check::next;
}

// While there is too much light for the first photodiode, the second one may still tell that there is skin.
void ContactDetector::fr_druv_check_b(const ContactFrame& frame, Check level) {
  if (!uses_second_ || frame.second_quality != ContactFrame::kMeasured) {
    second_reason_ = kNotMeasured;
    return;
  }
  if (phase_ & kRestarts) second_filter_.restart(frame.second);
  if (level != Check::undecided) {
    second_checks_.clear();
    second_filter_.clear();
    second_filter_.follow(frame.second);
    if (level != Check::failed) second_reason_ = kNoReason;
  } else if (second_reason_ == kNoReason && second_fails(frame)) {
    const u8 reason = second_checks_.reason();
    second_reason_ = reason == kLooksLikeALamp ? u8{kVariesTooLittle} : reason;
  }
}

bool ContactDetector::second_fails(const ContactFrame& frame) {
  const Check level = second_checks_.fr_druv_level_check(frame.second, frame.is_second_clipped);
  if (level == Check::undecided) return second_checks_.has_seen_too_much_light({12, 30});
  const u32 signal = frame.second.signal();
  const bool is_ready = second_filter_.add(frame.second, false);
  return second_checks_.fr_druv_drop_check(signal, second_filter_.level()) == Check::failed ||
         second_checks_.fr_druv_drive_check_tolerant(signal, frame.second_drive, ContactPhase::watch) ==
             Check::failed ||
         (is_ready && second_checks_.fr_druv_acdc_check(frame.second_drive.gain, second_filter_,
                                                        ContactPhase::check) == Check::failed);
}

void ContactDetector::write_snapshot(Writer& to, bool with_blanks) const {
  constexpr u8 kZeros[42] = {};
  enum Evaluation : u8 { kGoesOn = 1, kFailed = 2, kPassed = 3 };
  u8 evaluation = kGoesOn;
  if (result_ == kOn) evaluation = kPassed;
  if (result_ == kOff) evaluation = kFailed;
  for (const u8 byte : {u8{result_}, reason_, u8{state_}, evaluation, phase_, u8{after_settling_},
                        u8{after_wait_}, u8{wants_modulation_}, retries_, u8{is_armed_}})
    to.write(byte);
  filter_.write_signal(to, true);
  checks_.write_limits(to);
  checks_.write_counts(to);
  to.write(watched_);
  to.write(checks_.reason());
  second_filter_.write_signal(to, false);
  second_checks_.write_second_counts(to);
  to.write(second_reason_);
  if (!with_blanks) return;
  to.write(kZeros, 18);
  filter_.write_blank(to, true);
  second_filter_.write_blank(to, false);
  to.write(kZeros, sizeof kZeros);
}

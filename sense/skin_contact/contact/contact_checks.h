// Checks whether the light of a frame can come from skin. Some checks tolerate a few deviating frames.
#pragma once
#include "sense/skin_contact/contact/contact_filter.h"

enum class ContactCheckResult { undecided, passed, failed, next, readjust_gain };

enum ContactEndReason : u8 {
  kLightLevelDropped = 0,
  kTooLittleVariation = 1,
  kSignalImplausibleForGain = 2,
  kSignalImplausibleAfterGainChange = 3,
  kSignalOutOfRange = 5,
  kTooBright = 6,
  kSaturated = 7,
  kLampFlicker = 8,
  kTooLittleVariationWhileMonitoring = 9,
  kContactEndForced = 10,
  kCycleEnded = 11,
  kFirstHardwareReason = 12,  // first reason of `contact_run_additional_check`
  kOverridden = 16,
  kNoReason = 255,
};

enum class ContactCheckPhase : u8 {
  checking,
  monitoring,
  long_term_monitoring
};  // determines how strict the checks are

class ContactChecks {
 public:
  struct LightSettings {
    u8 current, gain;
    bool operator==(const LightSettings&) const = default;
  };

  void clear() { *this = {}; }
  u8 reason() const { return reason_; }  // reason of the latest failure

  ContactCheckResult fr_druv_drive_check(
      u32 signal,
      const LightSettings& drive);  // called directly after a change of the gain
  ContactCheckResult fr_druv_drive_check_tolerant(u32 signal, const LightSettings& drive,
                                                  ContactCheckPhase phase);
  ContactCheckResult fr_druv_drop_check(u32 signal, u32 level);
  // Returns `readjust_gain` if the gain has to be adjusted once more.
  ContactCheckResult fr_druv_range_check(const ContactLightLevels& light);
  struct Tolerance {  // number of frames with too much light that are tolerated
    u16 saturated, bright;
  };
  bool has_too_much_light(Tolerance tolerance);
  // Returns Check::undecided if there is too much light, and Check::next if the filters must be restarted.
  ContactCheckResult fr_druv_level_check(const ContactLightLevels& light, bool is_clipped);
  // Returns whether there has been too much light for some time, but less than saturates the photodiode. Gain control
  // only notices saturation.
  bool must_readjust_gain() const {
    constexpr u16 kFrames = 20;  // less than Tolerance::bright, so that the contact does not end before
    return bright_ == kFrames && !saturated_;
  }
  ContactCheckResult fr_druv_acdc_check(u8 gain, const ContactFilter& filter, ContactCheckPhase phase);

  void write_limits(Writer& to) const;          // writes `enough_` and `min_`
  void write_failure_counts(Writer& to) const;  // writes the numbers of deviating frames
  void write_second_photodiode_counts(Writer& to) const;

 private:
  ContactCheckResult record_failure(ContactEndReason reason) {
    reason_ = reason;
    return ContactCheckResult::failed;
  }
  u8 reason_ = kNoReason;
  // Limits for the variance of the light in the latest check. A variance above `enough_` suffices, one below `min_`
  // is too small. In between, the result also depends on the flicker measurement.
  u32 enough_ = 0, min_ = 0;
  u8 drive_misses_ = 0, drops_ = 0, variation_misses_ = 0;
  u16 range_misses_ = 0, bright_ = 0, saturated_ = 0;
  bool has_requested_tuning_ = false;
};

// A second check of the skin contact, which is quicker than the detector: the watch is worn as long as the reflected
// light stays near its previous level.
#pragma once
#include <array>

#include "sense/skin_contact/contact/contact_checks.h"

struct QuickContactCheckLight {
  // kNone: not measured; kUnusable: measured, but not usable, as after a change of the settings.
  enum State : u8 { kNone, kUsable, kUnusable };
  State state = kNone;
  bool is_flagged = false;
  s32 lit = 0, dark = 0;
  ContactChecks::LightSettings drive{};

  u32 lit_minus_dark() const { return lit > dark ? static_cast<u32>(lit - dark) : 0; }
};

class QuickContactCheck {
 public:
  enum Reason : u8 { kLowLight = 15, kSaturatedAtStart = 17, kNoReason = 255 };

  constexpr explicit QuickContactCheck(void (*tune)()) : tune_(tune) {}
  void begin();  // call when the detector of the skin contact starts
  // Returns the Reason to assume that the contact has ended, or kNoReason. The reason is kLowLight if the average light
  // falls below `ratio` / 256 of its long-term average.
  u8 step(const QuickContactCheckLight& light, bool is_moving, u8 ratio);

  bool is_tuning_requested = false;    // set by the host: tune the light with the next frame
  bool tunes_on_request_only = false;  // set by the host: do not tune the light when it is out of range

  // Returns whether a record() of the last frame may be reported.
  bool has_reportable_record() const { return has_reportable_record_; }

  struct [[gnu::packed]] Record {
    u8 kind, reason;
    s8 constant = -3;
    u8 ratio;
    u8 reserved1[3];
    u32 differences[4], averages[12];  // the oldest first
    u64 time;
    u32 reference;
    u8 low_averages;
    u16 frames_out_of_range;
    u8 reserved2[12];
  };
  static_assert(sizeof(Record) == 98);
  Record record(u64 time, const QuickContactCheckLight& light, bool is_moving, u8 ratio) const;

 private:
  static constexpr u32 kSettlingFrames =
      40;  // frames that are ignored after a restart or a change of settings

  void restart();
  void clear_previous_light();  // forgets the previous light
  u8 check_light(const QuickContactCheckLight& light, u8 ratio);
  u8 add_light_difference(u32 difference, u8 ratio);

  void (*const tune_)();
  ContactChecks::LightSettings drive_{};  // of the latest frame
  u32 settling_frames_ = kSettlingFrames;
  bool is_first_check_ = true, has_tuned_ = false, has_reportable_record_ = false;
  u16 frames_out_of_range_ = 0;
  std::array<u32, 4> differences_{};
  std::array<u32, 12> averages_{};  // the newest entry comes last
  u32 difference_count_ = 0, average_count_ = 0;
  u32 reference_ = 0;
  u8 low_averages_ = 0, reason_ = kNoReason;
};

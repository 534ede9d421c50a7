// The host's settings. They must only change between two frames, so requests store new values here, and the touch
// thread applies them.
#pragma once
#include "kernel/core/interrupts.h"
#include "kernel/threads/semaphore.h"
#include "sense/touch/contacts/grid.h"

#pragma pack(push, 1)
struct ModeRecord {
  u32 word = 0x0009'019D;
  u32 second_word = 0x0009'019D;
  u8 option = 1;
  u8 hold = 0;  // whether the host expects a hand on the glass
  u8 rest[2] = {};

  bool operator==(const ModeRecord&) const = default;
};
struct PositionOverride {
  u8 is_on = 0;
  TouchPosition position = {};
};
#pragma pack(pop)
static_assert(sizeof(ModeRecord) == 12 && sizeof(PositionOverride) == 5);

struct FrameRateSetting {
  u8 rate = 10;
  u8 swipe_start_edge = 0;  // the edge where swipes begin; 1: bottom, 2: top, 0: no swipes are expected
  u16 reserved = 0;
};
inline bool allows_whole_hand_touch(const FrameRateSetting& word) {
  constexpr u8 kWholeHand = 12;
  return word.rate == kWholeHand;
}

struct TouchSettings {
  ModeRecord mode;
  FrameRateSetting rate;
  u8 forwarding = 2;  // which frame reports are sent; see FrameForwarding
  u8 image = 7;       // bits that select the images in the frame reports
  // The meaning depends on the glass. Clean glass: reports contain the cleaned image (0) or the measured one (other
  // values). Raw glass: reports are sent for all frames (0), only for processed frames (1), or for no frames (other
  // values).
  u8 remap = 0;
  u8 processing = 3;  // see ProcessingOptions
  // Reasons to send a report. Bit 0: there are contacts; bit 3: something has changed; bit 4: every frame.
  u8 changes = 8;
  PositionOverride position;
};
enum FrameForwarding : u8 { kImages = 1, kContacts = 2, kRawFrames = 0x20 };

// What touches are for. `contacts`: to report fingers to the host. `gestures` and its variant `restricted_gestures`: to
// detect gestures that wake the display.
enum class TouchMode : u8 { gestures = 2, contacts = 3, restricted_gestures = 4 };
TouchMode touch_mode_of(const ModeRecord& mode);
// Returns the mode that the test options select. If they select none, returns the host's usual mode.
TouchMode effective_touch_mode(u32 options);

// A new value of a setting, stored until the touch thread applies it.
template <typename T>
class PendingSetting {
 public:
  bool is_pending() const { return __atomic_load_n(&is_waiting_, __ATOMIC_ACQUIRE); }
  // Returns the value that will be valid next. Use it to change a part of a setting.
  T newest(const T& valid) const { return is_pending() ? value_ : valid; }
  void set(const T& value);
  bool pop(T& value) {
    const InterruptGuard off;
    if (!is_waiting_) return false;
    value = value_;
    is_waiting_ = false;
    return true;
  }

 private:
  T value_{};
  bool is_waiting_ = false;
};

extern _ksq_semaphore tulvo_settings_sem, tulvo_host_job_sem;  // wake the touch thread
template <typename T>
void PendingSetting<T>::set(const T& value) {
  {
    const InterruptGuard off;
    value_ = value;
    is_waiting_ = true;
  }
  ignore(KSQ_semaphore_signal(&tulvo_settings_sem));
}

extern struct PendingSettings {
  PendingSetting<ModeRecord> mode;
  PendingSetting<FrameRateSetting> rate;
  PendingSetting<u8> forwarding, image, remap, processing, changes;
  PendingSetting<PositionOverride> position;
} staged;
extern TouchSettings touch_settings;  // the settings that apply now

// Store a new value for the touch thread. If that thread has not applied the previous value within a few milliseconds,
// these functions return false.
bool tulvo_stage_mode_record(const ModeRecord& mode);
bool tulvo_stage_rate_word(const FrameRateSetting& rate);

void apply_settings();  // called on the touch thread
void reset_settings();  // called on the touch thread when the controller has restarted
// Returns the time since the host stopped expecting a hand on the glass, or 0 while it expects one.
u64 tulvo_hold_release_age();

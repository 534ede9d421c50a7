#include "sense/touch/device/settings.h"

#include "kernel/threads/thread.h"
#include "sense/platform/timebase.h"
#include "sense/touch/contacts/records.h"
#include "sense/touch/device/kind.h"

_ksq_semaphore tulvo_settings_sem, tulvo_host_job_sem;
PendingSettings staged;
constinit TouchSettings touch_settings;

namespace {
u64 released_at;  // in microseconds

template <typename T>
bool stage_setting(PendingSetting<T>& setting, const T& value) {
  constexpr u32 kTries = 11, kPause = 500;  // kPause is in microseconds
  for (u32 i = 0; i < kTries; ++i) {
    if (i) KSQ_scheduler_pause(kPause);
    if (setting.is_pending()) continue;
    setting.set(value);
    return true;
  }
  return false;
}

void apply_mode() {
  const ModeRecord before = touch_settings.mode;
  if (!staged.mode.pop(touch_settings.mode)) return;
  if (before.hold && !touch_settings.mode.hold) released_at = microseconds_now();
  on_mode_changed(before);
}
}  // namespace

TouchMode touch_mode_of(const ModeRecord& mode) {
  constexpr u32 kGestures = 0x7000, kRestricted = 1;
  if (!(mode.word & kGestures)) return TouchMode::contacts;
  return mode.word & kRestricted ? TouchMode::restricted_gestures : TouchMode::gestures;
}

TouchMode effective_touch_mode(u32 options) {
  const auto choice = find_test_override(options, TouchTestOverride::mode);
  if (!choice) return touch_mode_of(touch_settings.mode);
  const auto mode = static_cast<TouchMode>(*choice);
  return mode == TouchMode::gestures || mode == TouchMode::restricted_gestures ? mode : TouchMode::contacts;
}

bool tulvo_stage_mode_record(const ModeRecord& mode) { return stage_setting(staged.mode, mode); }
bool tulvo_stage_rate_word(const FrameRateSetting& rate) { return stage_setting(staged.rate, rate); }

void apply_settings() {
  apply_mode();
  staged.rate.pop(touch_settings.rate);
  staged.forwarding.pop(touch_settings.forwarding);
  staged.processing.pop(touch_settings.processing);
  staged.image.pop(touch_settings.image);
  staged.remap.pop(touch_settings.remap);
  staged.changes.pop(touch_settings.changes);
  staged.position.pop(touch_settings.position);
}

void reset_settings() {
  touch_settings = {};
  released_at = 0;
}

u64 tulvo_hold_release_age() { return touch_settings.mode.hold ? 0 : microseconds_now() - released_at; }

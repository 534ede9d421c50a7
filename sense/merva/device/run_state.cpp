#include "sense/merva/device/run_state.h"

#include <utility>

#include "sense/merva/device/counters.h"
#include "sense/merva/device/frame_queue.h"
#include "sense/merva/device/reports.h"
#include "sense/merva/device/summary.h"
#include "sense/merva/device/thread.h"
#include "sense/merva/sensor/frames.h"
#include "sense/merva/sensor/rate.h"
#include "sense/merva/sensor/registers.h"
#include "sense/merva/turning/detection.h"
#include "sense/merva/turning/turning.h"
#include "sense/platform/votes.h"
#include "sense/platform/watchdog.h"

bool merva_is_calibrated;

namespace {
void restart_algorithms() {
  merva_queue_drain();
  merva_reset_report_records();
  merva_summary_reset();
  merva_rotation_reset();
}

void leave_run_state(MervaRunState state) {
  const bool had_access = merva_settings.run_state == kMervaHostControlsChip;
  merva_detect_mode = kMervaInactive;
  if (had_access) {
    merva_chip_reset(kMervaResetByPin);
    merva_chip_write_config();
  }
  merva_summary_enable_pacing(state == kMervaTrackingTurns);
  if (state != kMervaTrackingTurns && state != kMervaDetectingTurn) merva_cancel_report_repetition();
  merva_chip_stop(false);
  wdg_set_active(merva_watchdog, 0);
  if (had_access) merva_chip_mode = kMervaSingleFrames;
  restart_algorithms();
}

void release_power_votes() {
  power_hold_vote(kMervaHold, 0);
  client_level_vote(kMervaActivityLevelClient, ActivityLevel::idle);
}

void start_direct_sensor_access() {
  merva_chip_mode = kMervaDirectSensorAccess;
  power_hold_vote(kMervaHold, 1);
}

u32 start_turn_tracking() {
  merva_sensor_use = kMervaUsedForTurnTracking;
  merva_chip_mode = kMervaSingleFrames;
  merva_chip_set_rate(merva_rate_index_for_setting(merva_settings.rate));
  return merva_frame_hook_select(merva_settings.adjusts_exposure);
}

void start_turn_detection() {
  merva_sensor_use = kMervaUsedForTurnDetection;
  merva_speed_reset();
  merva_detection_counts.ends = 0;
  merva_set_detect_mode(kMervaWaitingForMovement);
}
}  // namespace

u32 merva_set_run_state(u32 requested_state) {
  const LockGuard guard(merva_lock);
  const MervaRunState state{static_cast<u8>(requested_state)};
  const bool needs_calibration = state == kMervaTrackingTurns || state == kMervaDetectingTurn;
  if (requested_state > kMervaHostControlsChip || (needs_calibration && !merva_is_calibrated)) return 1;
  if (state == merva_settings.run_state) return 0;
  leave_run_state(state);
  u32 result = 0;
  switch (state) {
    case kMervaOff: release_power_votes(); break;
    case kMervaTrackingTurns: result = start_turn_tracking(); break;
    case kMervaDetectingTurn: start_turn_detection(); break;
    case kMervaHostControlsChip: start_direct_sensor_access(); break;
  }
  merva_settings.run_state = state;
  if (state == kMervaOff) return 0;
  wdg_set_active(merva_watchdog, needs_calibration);
  client_level_vote(kMervaActivityLevelClient, ActivityLevel::high);
  merva_chip_start();
  return result;
}

u32 merva_set_auto_exposure(u32 on) {
  const LockGuard guard(merva_lock);
  if (merva_settings.run_state != kMervaOff || on > 1) return 1;
  if (on != merva_settings.adjusts_exposure && merva_frame_hook_select(on)) return 1;
  merva_settings.adjusts_exposure = static_cast<u8>(on);
  return 0;
}

u32 merva_frame_hook_select(u32 on) {
  if (merva_chip_mode == kMervaDirectSensorAccess || merva_is_streaming()) return 1;
  merva_hooks.statistics = on ? merva_auto_exposure : nullptr;
  return 0;
}

void merva_chip_recover() {
  const LockGuard guard(merva_lock);
  const MervaRunState state = merva_settings.run_state;
  if (state == kMervaHostControlsChip) return;
  merva_chip_stop(false);
  const u16 status = merva_chip_read_reg(kMervaStatusRegister);
  constexpr u16 kRestartedBit = 1 << 5;
  if (status & kRestartedBit) merva_increment_counter(kMervaRestarts);
  merva_status_count(status);
  merva_chip_reset(kMervaResetByPin);
  merva_chip_write_config();
  if (state == kMervaOff) return;
  restart_algorithms();
  if (state == kMervaDetectingTurn) {
    merva_speed_reset();
    merva_set_detect_mode(kMervaWaitingForMovement);
  }
  merva_chip_start();
}

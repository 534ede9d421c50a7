#include "sense/merva/device/thread.h"

#include <atomic>

#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"
#include "sense/merva/device/frame_queue.h"
#include "sense/merva/device/reports.h"
#include "sense/merva/device/run_state.h"
#include "sense/merva/device/summary.h"
#include "sense/merva/sensor/exposure.h"
#include "sense/merva/sensor/rate.h"
#include "sense/merva/sensor/registers.h"
#include "sense/merva/turning/detection.h"
#include "sense/merva/turning/turning.h"
#include "sense/platform/interfaces/probes.h"
#include "sense/platform/watchdog.h"

u32 merva_watchdog = kNoWatchdog;

namespace {
std::atomic<bool> is_repetition_due;
void merva_orient_timer_fired(void*) { is_repetition_due = true; }
constinit _ksq_timer_call repetition{.callback = merva_orient_timer_fired};

void process_turn(const merva_frame& frame, u16 exposure) {
  const MervaSettings& settings = merva_settings;
  const bool is_detecting = settings.run_state == kMervaDetectingTurn;
  if (settings.run_state == kMervaTrackingTurns || (is_detecting && merva_detect_mode != kMervaInactive))
    merva_rotation_step(&frame, settings.reports_angles, is_detecting ? kMervaDetectTurn : kMervaTrackTurns,
                        merva_detect_mode, settings.rate, exposure);
  merva_summary_tick();
  if (is_detecting) merva_orientation_tick();
}

void process_frame(merva_frame& frame) {
  const ProbedScope probe(kMervaThreadProbe);
  const LockGuard guard(merva_lock);
  const MervaRunState state = merva_settings.run_state;
  const bool is_ours = state != kMervaHostControlsChip;  // false: the host accesses the chip directly
  const u16 exposure = is_ours ? frame.stamp : merva_exposure.selected_exposure_time();
  ++merva_frame_number;
  if (is_ours) frame.rate = static_cast<u16>(merva_rate_index_from_mask(frame.rate));
  frame.stamp = merva_hold_active();
  if (merva_settings.reports_images) merva_record_image(frame, exposure);
  if (state == kMervaTrackingTurns || state == kMervaDetectingTurn) {
    process_turn(frame, exposure);
    wdg_kick(merva_watchdog);
  }
  if (is_repetition_due.exchange(false)) merva_orientation_report_send();
}

void merva_thread_main(void*) {
  for (;;) {
    merva_frame frame;
    if (merva_queue_pop(frame))
      process_frame(frame);
    else
      merva_chip_recover();
  }
}
}  // namespace

bool merva_thread_start() {
  constexpr u32 kStack = 2048, kPriority = 15;
  return KSQ_thread_create("merva", merva_thread_main, nullptr, nullptr, kStack, kPriority);
}

void merva_repeat_report_after(u32 milliseconds) {
  KSQ_timer_call_after(&repetition, u64{milliseconds} * 1000);
}
void merva_cancel_report_repetition() {
  KSQ_timer_cancel(&repetition);
  is_repetition_due = false;
}

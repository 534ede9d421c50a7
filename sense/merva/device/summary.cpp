#include "sense/merva/device/summary.h"

#include <atomic>
#include <utility>

#include "kernel/devices/interrupt_lines.h"
#include "sense/merva/device/reports.h"
#include "sense/merva/sensor/exposure.h"
#include "sense/merva/settings.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/timebase.h"

namespace {
constexpr u32 kDisplaySyncInterrupt = 0x1'0017;
union DisplaySync {
  static constexpr u64 offset = 0;
  u32 word = 0;
  Bit32<1> on;
  Bit32<3> done;  // acknowledges the interrupt; written alone, it also clears `on`
};

std::atomic<bool> is_due;
void merva_report_timer_fired(void*) { is_due = true; }
constinit _ksq_timer_call timer{.callback = merva_report_timer_fired};
// True at first, because the interrupt can still be enabled if only this image has restarted.
bool follows_display = true;

struct {
  s16 steps;
  u64 start;
  u16 sequence;
} summary;

void merva_sync_irq(void*) {
  modify<DisplaySync>(display_sync, [](DisplaySync& sync) { sync.done = 1; });
  is_due = merva_settings.run_state != kMervaOff;
}

void merva_sync_irq_enable(bool on) {
  if (on == std::exchange(follows_display, on)) return;
  DisplaySync sync;
  if (on)
    sync.on = 1;
  else
    sync.done = 1;
  write(display_sync, sync);
}

void send() {
  const u64 now = timebase_now_32k();
  const MervaTurnReport report{.header = merva_header(kMervaTurn, summary.sequence++, sizeof report),
                               .steps = std::exchange(summary.steps, s16{0}),
                               .elapsed = now - std::exchange(summary.start, now),
                               .zero = 0,
                               .steps_per_turn = kMervaStepsPerTurn,
                               .exposure = merva_exposure.selected_exposure_time()};
  merva_send(&report, sizeof report, kSendNotification);
}
}  // namespace

void merva_summary_add(s16 steps) { summary.steps = static_cast<s16>(summary.steps + steps); }
void merva_summary_restart_numbering() { summary.sequence = 0; }
void merva_summary_reset() { summary = {.start = timebase_now_32k()}; }

void merva_summary_start() {
  ignore(KSQ_dev_map_registers(&display_sync));
  merva_sync_irq_enable(false);
  KSQ_interrupt_attach(kDisplaySyncInterrupt, merva_sync_irq, nullptr);
  ignore(KSQ_interrupt_enable(kDisplaySyncInterrupt));
}

void merva_summary_enable_pacing(bool on) {
  constexpr u64 kPeriod = 16'667;
  const bool by_timer = on && merva_settings.timer_paces_summaries;
  if (by_timer)
    KSQ_timer_call_every(&timer, kPeriod);
  else
    KSQ_timer_cancel(&timer);
  merva_sync_irq_enable(on && !by_timer);
}

void merva_summary_tick() {
  const bool is_detecting = merva_settings.run_state == kMervaDetectingTurn;
  const bool is_new = is_detecting && summary.steps && merva_settings.summaries == kMervaAlwaysSummarise;
  if (!is_due.exchange(false) && !is_new) return;
  if (!is_detecting && merva_settings.summaries == kMervaNoTrackingSummaries) return;
  if (summary.steps || merva_settings.summaries != kMervaSummariseCrownSteps) send();
}

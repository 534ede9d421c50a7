#include "sense/optical/events.h"

#include <utility>

#include "kernel/time/timer.h"
#include "sense/optical/algorithm.h"
#include "sense/optical/reports.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/timebase.h"

void (*optical_override_hook)(u8 value);

namespace {
struct [[gnu::packed]] ModeReport {
  u8 report = 0x43;
  u16 number;
  u64 time;
  u32 enabled, running;
};
static_assert(sizeof(ModeReport) == 19);

// Each device is notified of its own modes and algorithms.
struct Listener {
  CommInterface interface;
  u32 enabled, running;
  u16 number = 0;
  StateReport state_report{interface};
};
constinit Listener listeners[] = {
    {kTelurix, 0x91FF, 0x8'A17F}, {kFerrane, 0x600, 0x1E00}, {kVandrel, 0x6800, 0x7'4000}};
}  // namespace

void optical_send_ready_reports(std::initializer_list<u8> devices) {
  static bool is_reported;
  if (is_reported) return;
  is_reported = true;
  for (const u8 interface : devices) comm_iface_notify_state(interface, 0);
}

void optical_mode_report() {
  static u16 number;
  static u32 last_enabled, last_running;
  static constinit StateReport state_report(kOptical);
  ModeReport report{.number = number++,
                    .time = current_sensing_time(),
                    .enabled = optical_alg_enabled_mask_all(),
                    .running = optical_alg_running_mask_all()};
  optical_send_state_report(state_report, &report, sizeof report);
  const u32 enabled = report.enabled ^ std::exchange(last_enabled, u32{report.enabled}),
            running = report.running ^ std::exchange(last_running, u32{report.running});
  for (Listener& listener : listeners) {
    if (!(enabled & listener.enabled) && !(running & listener.running)) continue;
    report.number = listener.number++;
    listener.state_report.send(&report, sizeof report, kSendAndWakeHost);
  }
}

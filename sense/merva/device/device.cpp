// Starts the crown's device.
#include "kernel/devices/device.h"

#include "sense/merva/device/counters.h"
#include "sense/merva/device/frame_queue.h"
#include "sense/merva/device/properties.h"
#include "sense/merva/device/run_state.h"
#include "sense/merva/device/summary.h"
#include "sense/merva/device/thread.h"
#include "sense/merva/sensor/exposure.h"
#include "sense/merva/sensor/frames.h"
#include "sense/merva/sensor/registers.h"
#include "sense/merva/turning/turning.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/links/mbox_tl.h"
#include "sense/platform/startup.h"
#include "sense/platform/watchdog.h"

namespace {
void merva_watchdog_expired(u32) {
  merva_increment_counter(kMervaWatchdogExpiries);
  merva_report_fault();
}

bool register_watchdog() {
  constexpr wdg_config kConfig{.limit = 10, .expired = merva_watchdog_expired, .name = "merva"};
  merva_watchdog = wdg_register(&kConfig);
  return merva_watchdog != kNoWatchdog;
}

bool start_sensor() {
  merva_hooks = {.statistics = merva_auto_exposure,
                 .frame = merva_frame_enqueue,
                 .batch = merva_frames_enqueue,
                 .error = merva_report_fault};
  return merva_chip_reset(kMervaResetByPin) == 0 && merva_chip_bringup() &&
         merva_chip_select_profile(kMervaAdjustedProfile) == 0;
}

// Returns true even if the crown's sensor fails to start: watches without this sensor run the same image, but without
// the crown's device.
bool start() {
  comm_stats_add(kMerva, merva_statistics);
  comm_stats_add(kMerva, merva_chip_statistics);
  if (!register_watchdog() || !start_sensor() || !merva_start_frame_queue()) return true;
  merva_summary_start();
  mbox_tl_iface_attach(kDetentInterface, {.largest = 256, .receive = [](const Packet&) {}});
  if (merva_thread_start()) comm_iface_register(kMerva, &kMervaDevice);
  return true;
}
}  // namespace

REGISTER_START(merva, start);

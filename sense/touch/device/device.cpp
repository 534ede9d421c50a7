// The touch device for the host, and the thread that processes the controller's packets.
#include "sense/touch/device/device.h"

#include <utility>

#include "kernel/crash.h"
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/probes.h"
#include "sense/platform/interfaces/state_report.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"
#include "sense/platform/votes.h"
#include "sense/touch/device/controller.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/link_events.h"
#include "sense/touch/device/log.h"
#include "sense/touch/device/settings.h"
#include "sense/touch/device/zembla.h"

TouchLog _tulvo_log;
_ksq_lock touch_state_lock;
constinit SaturatingCounter _zembla_log[35];

namespace {
constexpr u32 kFrameReportFlags = 1, kAcknowledgedReportFlags = 4;

bool tulvo_descriptor_ok, is_started, is_enabled;
bool has_answered;          // whether the host has received the value of `is_enabled`
bool has_announced_itself;  // whether the controller has announced itself since the start
u32 switch_value = 1;

// One second after the host has started the touch device, reports whether touches are available. Reports it again if
// the controller announces itself later.
constexpr u64 kAvailabilityReportDelayMicroseconds = 1'000'000;
void tulvo_iface_status(void*);
_ksq_timer_call status_timer{.callback = tulvo_iface_status};

void tulvo_iface_status(void*) {
  is_enabled = tulvo_sensor_up && tulvo_descriptor_ok;
  has_answered = comm_iface_notify_state(kTouch, !is_enabled) == 0;
  if (!has_answered) KSQ_timer_call_after(&status_timer, kAvailabilityReportDelayMicroseconds);
}

void tulvo_packet_handler(std::span<const u8> payload, bool is_acknowledged) {
  constexpr u8 kAnnouncement = 0x60;
  ++_tulvo_log.packets;
  if (payload.empty()) return;
  if (payload.size() > 1 && payload[0] == kAnnouncement && payload[1] >> 4 == 1) {
    const bool is_first = !std::exchange(has_announced_itself, true);
    tulvo_sensor_up = true;
    tulvo_descriptor_ok = initialise_glass();
    // The read-out fails if the host switches the link off. After a reset, the controller announces itself again.
    if (!tulvo_descriptor_ok && !is_zembla_enabled()) tulvo_reset_request();
    if (has_answered && !is_enabled) tulvo_iface_status(nullptr);
    if (is_first) return;
  }
  if (is_enabled && tulvo_descriptor_ok)
    tulvo_frame_process(payload, is_acknowledged ? kAcknowledgedReportFlags : kFrameReportFlags);
}

void apply_changed_settings() {
  apply_settings();
  on_settings_changed();
}

[[noreturn]] void tulvo_thread_main(void*) {
  for (;;) {
    _ksq_semaphore* const requests[] = {&tulvo_fifo_sem, &tulvo_settings_sem, &tulvo_host_job_sem, nullptr};
    _ksq_semaphore* request = nullptr;
    const KSQ_status status = KSQ_semaphore_wait_multiple(&request, requests);
    if (status != KSQ_ST_OK) KSQ_abort("[tulvo thread] Failed to wait on semaphores? ret: %i", status);
    const ProbedScope measured(kTouchThreadProbe);
    const LockGuard guard(touch_state_lock);
    if (request == &tulvo_fifo_sem)
      drain_fifo();
    else if (request == &tulvo_settings_sem)
      apply_changed_settings();
    else if (request == &tulvo_host_job_sem)
      run_jobs_requested_by_host();
    else
      KSQ_abort("[tulvo thread] unknown semaphore: %lu", reinterpret_cast<u64>(request));
  }
}

bool start_touch_device() {
  auto first = touch_statistics(), second = link_statistics();
  if (first.size() < second.size()) std::swap(first, second);  // the host expects the longer list first
  for (const auto list : {first, second})
    comm_stats_add(kTouch, list.data(), static_cast<u32>(list.size_bytes()));
  comm_add_counter_block(0x63, _tulvo_log);
  comm_add_counter_block(0x64, _zembla_log);
  if (!start_zembla({tulvo_packet_handler, tulvo_reset_request}) ||
      comm_iface_register(kTouch, &kTouchDevice) != 0)
    KSQ_abort("[tulvo] comms failed to initialize: %i", 1);
  client_level_vote(kTouchActivityLevelClient, ActivityLevel::low);
  return KSQ_thread_create("tulvo", tulvo_thread_main, nullptr, nullptr, kTouchThread.stack_size,
                           kTouchThread.priority);
}
}  // namespace

REGISTER_START(touch, start_touch_device);

void tulvo_start() {
  if (!is_started) KSQ_timer_call_after(&status_timer, kAvailabilityReportDelayMicroseconds);
  is_started = true;
}

u32 tulvo_cmd_set_enable(u16 selector, u32* value) {
  if (selector != kLinkSwitchPropertyId || *value > 1) return kHidBadArgument;
  switch_value = *value;
  if (enable_zembla(*value) && *value) ignore(KSQ_semaphore_signal(&tulvo_settings_sem));
  return kHidDone;
}
u32 tulvo_cmd_get_enable(u16 selector, u32* value) {
  if (selector != kLinkSwitchPropertyId) return kHidBadArgument;
  *value = switch_value;
  return kHidDone;
}

bool tulvo_iface_xfer(const void* report, u32 length, u32 flags) {
  if (!comm_iface_send(kTouch, report, length, flags)) return true;
  ++_tulvo_log.failed_sends;
  return false;
}

bool send_contact_report(std::span<const u8> report, u32 flags) {
  static u8 buffer[kMaxContactReportSize];
  static constinit StateReport latest(kTouch, buffer);
  if (latest.send(report.data(), static_cast<u32>(report.size()), flags)) return true;
  ++_tulvo_log.failed_sends;
  return false;
}

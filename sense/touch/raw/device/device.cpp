// Touches, for the host: the device, and the thread that takes what the controller has to say.
#include "kernel/host/crashlog.h"
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/probes.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"
#include "sense/touch/raw/device/capture.h"
#include "sense/touch/raw/device/configuration.h"
#include "sense/touch/raw/device/controller.h"
#include "sense/touch/raw/device/frames.h"
#include "sense/touch/raw/device/log.h"
#include "sense/touch/raw/device/readout.h"
#include "sense/touch/raw/device/requests.h"
#include "sense/touch/raw/device/settings.h"
#include "sense/touch/raw/device/state.h"
#include "sense/touch/raw/link/counters.h"
#include "sense/touch/raw/link/zembla.h"

TouchLog _tulvo_log;

namespace {
constexpr u32 kAcknowledgedFlags = 4;
constexpr u16 kSwitch = 0xF8;

bool tulvo_descriptor_ok, is_started, is_enabled;
u32 switch_value;

void tulvo_packet_handler(std::span<const u8> payload, bool is_acknowledged) {
  constexpr u8 kAnnouncement = 0x60;
  ++_tulvo_log.packets;
  if (payload.size() < 2) return;
  if (payload[0] == kAnnouncement && payload[1] >> 4 == 1) {
    const bool is_first = !tulvo_sensor_up && !tulvo_descriptor_ok;
    tulvo_sensor_up = true;
    tulvo_descriptor_ok = read_out_glass();
    if (is_first) return;
  }
  if (is_enabled && tulvo_descriptor_ok)
    tulvo_frame_process(payload, is_acknowledged ? kAcknowledgedFlags : kFrameFlags);
}

[[noreturn]] void tulvo_thread_main(void*) {
  for (;;) {
    _ksq_semaphore* const requests[] = {&tulvo_fifo_sem, &tulvo_settings_sem, &tulvo_host_job_sem, nullptr};
    _ksq_semaphore* request = nullptr;
    const KSQ_status status = KSQ_semaphore_wait_multiple(&request, requests);
    if (status != KSQ_ST_OK) KSQ_abort("[tulvo thread] Failed to wait on semaphores? ret: %i", status);
    const ProbedScope measured(kTouchThreadProbe);
    if (request == &tulvo_fifo_sem)
      drain_fifo();
    else if (request == &tulvo_settings_sem)
      apply_settings();
    else if (request == &tulvo_host_job_sem)
      do_host_jobs();
    else
      KSQ_abort("[tulvo thread] unknown semaphore: %lu", reinterpret_cast<u64>(request));
  }
}

// A moment after the host has asked for touches, it learns whether there will be any.
void tulvo_iface_status(void*) {
  is_enabled = is_started && tulvo_sensor_up && tulvo_descriptor_ok;
  if (const u32 status = comm_iface_notify_state(kTouch, !is_enabled))
    KSQ_abort("[tulvo]: iface status err [r=%#x]", status);
}
void tulvo_start() {
  constexpr u64 kMoment = 1'000'000;
  static _ksq_timer_call timer{.callback = tulvo_iface_status};
  if (!is_started) KSQ_timer_call_after(&timer, kMoment);
  is_started = true;
}

u32 tulvo_cmd_set_enable(u16 selector, u32* value) {
  if (selector != kSwitch || *value > 1) return kHidBadArgument;
  switch_value = *value;
  switch_zembla(*value);
  return kHidDone;
}
u32 tulvo_cmd_get_enable(u16 selector, u32* value) {
  if (selector != kSwitch) return kHidBadArgument;
  *value = switch_value;
  return kHidDone;
}

consteval std::array<u8, 138> describe_reports() {
  std::array<u8, 138> bytes{};
  std::size_t at = 0;
  const auto put = [&](std::initializer_list<unsigned> items) {
    for (const unsigned item : items) bytes[at++] = static_cast<u8>(item);
  };
  put({0x05, 0x0D, 0x09, 4, 0xA1, 1});
  for (const unsigned report : {0x43, 0x44, 0x45, 0x54, 0x90})
    put({0x06, 0,    0xFF, 0x09, 0x25, 0xA1, 0, 0x85, report, 0x06, 0, 0xFF,
         0x09, 0x25, 0x95, 1,    0x77, 0,    0, 1,    0,      0x81, 2, 0xC0});
  put({0xA1, 0, 0x85, 0x60, 0x75, 8, 0x95, 1, 0x81, 2, 0xC0, 0xC0});
  return bytes;
}
constexpr auto kReports = describe_reports();

// A table of the model, for each product.
#define FOR_EACH_PRODUCT(type, name)                            \
  {hid_prop::property, type | 0xE000, name "-glass-sff"},       \
      {hid_prop::property, type | 0xF000, name "-glass-lff"},   \
      {hid_prop::property, type | 0xE800, name "-obrel-sff"}, { \
    hid_prop::property, type | 0xF800, name "-obrel-lff"        \
  }
constexpr hid_prop kProperties[] = {
    {hid_prop::property, 0x8000, "device-name"},
    {hid_prop::property, 0x8001, "cal-MtCl"},
    {hid_prop::property, 0x8002, "cal-MtGP"},
    {hid_prop::property, 0x8003, "cal-MtNP"},
    {hid_prop::property, 0x8004, "cal-MtDX"},
    {hid_prop::property, 0x800C, "cal-CGMt"},
    FOR_EACH_PRODUCT(5, "const-tulvo-k-matrix"),
    FOR_EACH_PRODUCT(6, "const-tulvo-b-matrix"),
    FOR_EACH_PRODUCT(7, "const-tulvo-h-matrix"),
    FOR_EACH_PRODUCT(8, "const-tulvo-m-matrix"),
    FOR_EACH_PRODUCT(9, "tulvo-drift-ratio"),
    FOR_EACH_PRODUCT(10, "tulvo-ssm-poly"),
    FOR_EACH_PRODUCT(11, "tulvo-ssm-ext-poly"),
    {hid_prop::report, 0xA7, "reset"},
    {hid_prop::value, kSwitch, "cs"},
};
static_assert(std::size(kProperties) == kMostProperties);

constexpr hid_device kDevice{
    .requests = {.rows = {}, .rest = &kTouchRequests, .otherwise = ask_touch_controller},
    .reports = kReports,
    .more = kProperties,
    .write_data = tulvo_cfg_set,
    .read_data = tulvo_cfg_get_product_size,
    .host_transfer = tulvo_cfg_set_dma,
    .set_value = tulvo_cmd_set_enable,
    .get_value = tulvo_cmd_get_enable,
    .trigger = tulvo_start};

bool start_touch() {
  constexpr u32 kStack = 7168, kPriority = 15;
  comm_stats_add(kTouch, touch_state.images.statistics);
  comm_stats_add(kTouch, tulvo_link_stats);
  if (!start_zembla({tulvo_packet_handler, tulvo_reset_request}))
    KSQ_abort("[tulvo] comms failed to initialize: %i", 1);
  return KSQ_thread_create("tulvo", tulvo_thread_main, nullptr, nullptr, kStack, kPriority) &&
         comm_iface_register(kTouch, &kDevice) == 0;
}
}  // namespace

START(touch, start_touch);

void tulvo_iface_xfer(const void* report, u32 length, u32 flags) {
  if (comm_iface_send(kTouch, report, length, flags)) ++_tulvo_log.failed_sends;
}

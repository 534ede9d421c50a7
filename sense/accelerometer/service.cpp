// Receives the stream of samples from the always-on processor. Samples arrive on the link's thread; the service's own
// thread passes them to the clients and sends settings to that processor.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "kernel/crash.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/semaphore.h"
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"
#include "sense/accelerometer/motion.h"
#include "sense/accelerometer/motion_events.h"
#include "sense/accelerometer/reports.h"
#include "sense/accelerometer/samples.h"
#include "sense/accelerometer/stream.h"
#include "sense/platform/interfaces/probes.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/links/mbox_tl.h"
#include "sense/platform/startup.h"
#include "sense/platform/timebase.h"
#include "sense/platform/watchdog.h"

accel_svc_statistics accel_svc_stats;

namespace {
constexpr u64 kMicrosecondsPerSecond = 1'000'000;  // number of microseconds per second
constexpr u64 kRetryPauseMicroseconds = 1000;      // pause between attempts to send a setting
constexpr u16 kSetPropertyCommandType = 4, kAcknowledgementMessageType = 0x84, kSampleMessageType = 0xC2,
              kMotionEventMessageType = 0xC4;

// Settings for the always-on processor. Each is sent when the previous one has been answered, or after
// kAnswerTimeoutMicroseconds without an answer. All non-zero settings are sent again when the link restarts, when
// samples stop arriving, and one second after the processor has refused a setting.
enum SettingId : u32 { kSamplePeriodId = 0, kSampleLatencyId = 22, kAlgorithmsRunningId = 208 };
struct Setting {
  u32 zero = 0;
  const SettingId type;
  u32 value = 0;
};
constexpr u32 kSettingCount = 3;
enum SettingIndex : u32 { kPeriodSetting, kLatencySetting, kAlgorithmsSetting };
Setting settings[kSettingCount] = {
    {.type = kSamplePeriodId}, {.type = kSampleLatencyId}, {.type = kAlgorithmsRunningId}};
bool is_sent[kSettingCount] = {true, true, true}, is_refused[kSettingCount], awaits_answer;
u32 last_sent;
u64 sent_at;  // in microseconds
constexpr u64 kAnswerTimeoutMicroseconds = 100'000;
_ksq_lock settings_lock;  // protects the settings and their state

_ksq_semaphore work;
volatile bool is_active;
bool must_resend;  // whether all settings must be sent again
u64 last_time;     // time of the latest sample; 0: none since the start of the stream
u32 watchdog = kNoWatchdog;

void set(u32 setting, u32 value) {
  {
    const LockGuard guard(settings_lock);
    settings[setting].value = value;
    is_sent[setting] = false;
  }
  ignore(KSQ_semaphore_signal(&work));
}

void resend_settings() {
  {
    const LockGuard guard(settings_lock);
    if (awaits_answer) is_sent[last_sent] = awaits_answer = false;
    for (u32 i = 0; i < kSettingCount; ++i) is_sent[i] = is_sent[i] && !settings[i].value && !is_refused[i];
  }
  ignore(KSQ_semaphore_signal(&work));
}

// Sends the next setting to the always-on processor. Returns false if the link has no room for it now.
bool send_next_setting() {
  const LockGuard guard(settings_lock);
  if (awaits_answer && microseconds_now() - sent_at >= kAnswerTimeoutMicroseconds)
    is_sent[last_sent] = awaits_answer = false;
  bool* const next = std::ranges::find(is_sent, false);
  if (next == std::end(is_sent) || awaits_answer || !mbox_ll_is_open(kMotionInterface)) return true;
  last_sent = static_cast<u32>(next - is_sent);
  sent_at = microseconds_now();
  const auto message = std::as_bytes(std::span(&settings[last_sent], 1));
  awaits_answer = mbox_tl_send_hst_cmd(kMotionInterface, kSetPropertyCommandType, message) == 0;
  *next = awaits_answer;
  if (!awaits_answer) ++accel_svc_stats.retries[last_sent];
  return awaits_answer;
}

void request_settings_resend(void* = nullptr) {
  __atomic_store_n(&must_resend, true, __ATOMIC_RELEASE);
  ignore(KSQ_semaphore_signal(&work));
}

void handle_answer(const Packet& answer) {
  constexpr u64 kLater = 1'000'000;  // one second, in microseconds
  static _ksq_timer_call after_refusal{.callback = request_settings_resend, .is_deferrable = true};
  u32 status = 0;
  std::memcpy(&status, answer.payload.data(), std::min(answer.payload.size(), sizeof status));
  {
    const LockGuard guard(settings_lock);
    awaits_answer = false;
    is_refused[last_sent] = status != 0;
  }
  if (status) KSQ_timer_call_after(&after_refusal, kLater);
  ignore(KSQ_semaphore_signal(&work));
}

struct [[gnu::packed]] SamplePayload {
  u16 tag;
  u32 unused;
  s32 x, y, z;
  u32 reserved;
};
static_assert(sizeof(SamplePayload) == 22);

// Numbers of gaps and of missed samples since the current second began.
struct {
  u64 start;
  u16 gaps, missed;
} lately;

void update_max_gaps_per_second(u64 time) {
  if (time - lately.start < sensing_second) return;
  accel_svc_stats.max_gaps = std::max(accel_svc_stats.max_gaps, lately.gaps);
  accel_svc_stats.max_missed = std::max(accel_svc_stats.max_missed, lately.missed);
  lately = {.start = time};
}

// Returns the flags for a gap before this sample.
u8 record_gap_before_sample(u64 time) {
  const u64 period = sensing_second / 100, gap = (sensing_second + 94) / 95;
  const u64 distance = time - last_time;
  if (!last_time || distance < gap) return 0;
  ++accel_svc_stats.gaps;
  ++lately.gaps;
  const u32 missed = static_cast<u32>(distance / period) - 1;
  if (!missed) return accel_sample::kAfterGap;
  accel_svc_stats.missed.count += missed;
  lately.missed = static_cast<u16>(std::min(lately.missed + missed, 0xFFFFu));
  ++accel_svc_stats.missed_by_number[std::min((missed - 1) / 2, 4u)];
  return accel_sample::kAfterGap | accel_sample::kAfterMissedSamples;
}

void handle_sample(const Packet& message) {
  SamplePayload payload;
  if (!is_active || message.payload.size() != sizeof payload) return;
  wdg_kick(watchdog);
  std::memcpy(&payload, message.payload.data(), sizeof payload);
  const u64 time = to_sensing_time(message.time, kMicrosecondsPerSecond);
  accel_sample sample{.time = time,
                      .flags = static_cast<u8>(accel_sample::kValid | record_gap_before_sample(time)),
                      .x = payload.x,
                      .y = payload.y,
                      .z = payload.z,
                      .tag = payload.tag};
  last_time = time;
  accel_svc_stats.max_waiting.raise_to(accel_store_sample(sample));
  if (sample.flags & accel_sample::kOverflow) ++accel_svc_stats.overflows;
  update_max_gaps_per_second(time);
  ignore(KSQ_semaphore_signal(&work));
  accel_report_sample(sample, message);
}

void handle_event(const Packet& message) {
  struct [[gnu::packed]] {
    u8 kind;
    u64 time;
    u32 value;
  } event{};
  std::memcpy(&event, message.payload.data(), std::min(message.payload.size(), sizeof event));
  const u64 time = to_sensing_time(event.time, kMicrosecondsPerSecond);
  switch (event.kind) {
    case MotionEvent::kMotionState: optical_event_hook_mode(time, event.value & 0xFF); return;
    case MotionEvent::kActivityCounter: optical_event_hook_1(time, event.value); return;
    default: break;
  }
  u8(&latest)[4] = accel_svc_stats.latest_unknown_events;
  std::shift_right(std::begin(latest), std::end(latest), 1);
  latest[0] = event.kind;
  ++accel_svc_stats.unknown_events;
}

void accel_svc_rx(const Packet& message) {
  const bool is_data = message.category == PacketCategory::report;
  if (message.type == kAcknowledgementMessageType)
    handle_answer(message);
  else if (message.type == kSampleMessageType && is_data)
    handle_sample(message);
  else if (message.type == kMotionEventMessageType && is_data)
    handle_event(message);
  else
    ++accel_svc_stats.unknown_commands;
}

void accel_svc_main(void*) {
  for (;;) {
    if (awaits_answer)
      ignore(KSQ_semaphore_wait_timeout(&work, kAnswerTimeoutMicroseconds));
    else
      ignore(KSQ_semaphore_wait(&work));
    const ProbedScope probe(kAccelerometerProbe);
    if (__atomic_exchange_n(&must_resend, false, __ATOMIC_ACQ_REL)) resend_settings();
    while (!send_next_setting()) KSQ_scheduler_pause(kRetryPauseMicroseconds);
    for (accel_sample sample; accel_pop_unread_sample(&sample);) accel_notify_clients(sample);
  }
}

// No samples arrive: the always-on processor may have restarted and lost the settings.
void accel_svc_wdg_expired(u32) {
  ++accel_svc_stats.silences;
  request_settings_resend();
}

bool start() {
  constexpr wdg_config kWatchdog{.limit = 10, .expired = accel_svc_wdg_expired, .name = "accel"};
  watchdog = wdg_register(&kWatchdog);
  if (watchdog == kNoWatchdog ||
      mbox_tl_iface_attach(kMotionInterface,
                           {.largest = 256, .receive = accel_svc_rx, .on_opened = resend_settings}) != 0 ||
      !KSQ_thread_create("accel_thrd", accel_svc_main, nullptr, nullptr, 2048, 6))
    return false;
  accel_register_statistics();
  if (accel_svc_register_client(accel_stats_client, {.id = kAccelStatisticsClientId}))
    KSQ_abort("[app]: accel_var client registration failure");
  return true;
}
}  // namespace

REGISTER_START(accelerometer, start);

void accel_svc_config(u32 period, u8 option) {
  is_active = period != 0;
  if (!period) {
    last_time = 0;
    wdg_set_active(watchdog, 0);
  }
  set(kPeriodSetting, period);
  set(kLatencySetting, period * option);
  if (period) wdg_set_active(watchdog, 1);
}

void accel_svc_post(u32 value) { set(kAlgorithmsSetting, value); }

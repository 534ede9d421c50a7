// The scheduler of the slow measurements. Between two episodes, it waits until the wrist has been at rest long enough
// and the previous episodes are long past. Then it starts the next episode.
#include "sense/optical/algorithm.h"
#include "sense/optical/settings.h"
#include "sense/optical/votes.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/timebase.h"
#include "sense/skin_contact/vandrel/vandrel.h"

namespace {
constexpr u32 kEpisodeArbiterClientId = 1;

enum SchedulerPhase : u8 { kStarting, kWaiting, kMeasuring, kMeasured };
struct {
  SchedulerPhase now, next;
  u64 first_time, episode_start, episode_duration;
  u32 still_windows;
  WristMotion wrist_motion;
} scheduler;

#pragma pack(push, 1)
struct EpisodeStartReport {
  u8 id = 0x92;
  u16 sequence;
  u8 tag;
  u16 zero = 0;
  u64 time;
  u32 one = 1, seconds = 25;
};
static_assert(sizeof(EpisodeStartReport) == 22);
struct EpisodeEndReport {
  u8 id = 0x93;
  u16 sequence;
  u8 tag;
  u64 duration;
  u32 code = 0;
};
static_assert(sizeof(EpisodeEndReport) == 16);
#pragma pack(pop)

void begin_measurement_episode(u64 time) {
  static u16 sequence;
  scheduler.episode_start = time;
  const EpisodeStartReport report{
      .sequence = sequence++, .tag = vandrel_settings.report_tag, .time = optical_report_time(time)};
  vandrel_send_episode_report(&report, sizeof report);
  hw_arbiter_client_vote(kEpisodeArbiterClientId);
}

void vandrel_episode_end() {
  static u16 sequence;
  const EpisodeEndReport report{
      .sequence = sequence++, .tag = vandrel_settings.report_tag, .duration = scheduler.episode_duration};
  hw_arbiter_client_unvote(kEpisodeArbiterClientId);
  if (vandrel_send_episode_report(&report, sizeof report)) comm_wake_host(kVandrel);
}

void start_automatic_measurement(u64 time) {
  auto& [on, delay] = vandrel_settings.auto_start;
  u64& reference = vandrel_settings.auto_start_reference;
  if (!on) return;
  if (!reference) reference = time;
  if (time - reference < u64{delay} * kTicksPerSecond) return;
  on = 0;
  if (scheduler.now != kMeasuring) scheduler.next = kMeasuring;
}

// If the host has set its own time, the frame's time is converted to it, because the host also specifies the times of
// previous episodes in its own time.
bool is_episode_spacing_sufficient(u64 frame_time) {
  const u64 time = optical_report_time(frame_time);
  const auto& [start_delay, after_last_but_one, after_anchor] = vandrel_settings.spacing;
  const auto& [last, last_but_one, anchor] = vandrel_settings.episodes;
  return (!anchor || time - anchor >= after_anchor) &&
         (!last_but_one || time - last_but_one >= after_last_but_one);
}

void restart_stillness_check() {
  scheduler.still_windows = 0;
  scheduler.wrist_motion.vandrel_motion_stats_clear();
  scheduler.next = kWaiting;
}

void step(u64 time, bool has_result) {
  constexpr u32 kStillWindows = 14;
  const WristMotion& wrist_motion = scheduler.wrist_motion;
  switch (scheduler.now) {
    case kStarting:
      if (!scheduler.first_time) scheduler.first_time = time;
      if (time - scheduler.first_time >= vandrel_settings.spacing.start_delay) restart_stillness_check();
      break;
    case kWaiting:
      if (has_result)
        scheduler.still_windows =
            wrist_motion.movement() == WristMotion::kStill && wrist_motion.is_horizontal()
                ? scheduler.still_windows + 1
                : 0;
      if (scheduler.still_windows >= kStillWindows && is_episode_spacing_sufficient(time))
        scheduler.next = kMeasuring;
      break;
    case kMeasuring:
      scheduler.episode_duration = time - scheduler.episode_start;
      if (!vandrel_window_is_complete()) break;
      scheduler.wrist_motion.vandrel_motion_stats_clear();
      scheduler.next = kMeasured;
      vandrel_episode_end();
      break;
    case kMeasured: restart_stillness_check(); break;
  }
}

// Enters the next phase, and switches the algorithms accordingly. If the optical software refuses the switch, the next
// frame requests it again.
void process_next_frame(u64 time) {
  if (scheduler.next == scheduler.now) return;
  if (scheduler.next >= kMeasuring) {
    const u8 enable = scheduler.next == kMeasuring ? kVandrelMeasurement : kVandrelPauseAlgorithm,
             disable = scheduler.now == kMeasuring ? kVandrelMeasurement : kVandrelPauseAlgorithm;
    if (optical_alg_switch_request(kVandrelGroup, enable, disable) != 0) return;
  }
  scheduler.now = scheduler.next;
  if (scheduler.now == kMeasuring) begin_measurement_episode(time);
}

u32 vandrel_scheduler_process(const AlgorithmInput& input) {
  const u64 time = input.head.time;
  start_automatic_measurement(time);
  bool has_result = false;
  // While the measurement runs, vandrel_measurement.cpp evaluates and reports the movement.
  const bool is_measuring = has_algorithm(input.context.running, kVandrelMeasurement);
  for (u32 i = 1; !is_measuring && i < input.motion.size(); ++i)
    has_result |= scheduler.wrist_motion.vandrel_motion_stats(input.motion[i], vandrel_settings.limits);
  if (has_result && vandrel_settings.reports_motion) vandrel_report_motion(scheduler.wrist_motion);
  if (scheduler.next == scheduler.now) step(time, has_result);
  process_next_frame(time);
  return 0;
}

u32 vandrel_scheduler_start() {
  scheduler = {};
  vandrel_settings.auto_start_reference = 0;
  return 0;
}

u32 vandrel_scheduler_stop() {
  if (scheduler.now == kMeasuring && scheduler.next == kMeasuring) vandrel_episode_end();
  return 0;
}

u32 vandrel_rest_configure(optical_alg_requirement* needs, u8) {
  *needs = {.accelerometer_period = 10'000, .requests = 0x40'0040'0000'4001};
  return 0;
}
}  // namespace

constinit optical_alg_desc vandrel_rest{.alg_id = kVandrelPauseAlgorithm,
                                        .configure = vandrel_rest_configure};
constinit optical_alg_desc vandrel_scheduler{.alg_id = kVandrelScheduler,
                                             .process_companion = vandrel_scheduler_process,
                                             .start = vandrel_scheduler_start,
                                             .stop = vandrel_scheduler_stop};

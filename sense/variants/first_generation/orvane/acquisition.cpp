#include "sense/variants/first_generation/orvane/acquisition.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kernel/host/crashlog.h"
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"
#include "sense/front_ends/command_words.h"
#include "sense/front_ends/frame_channel.h"
#include "sense/optical/front_end.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/probes.h"
#include "sense/platform/startup.h"
#include "sense/variants/first_generation/orvane/orvane_pri.h"
#include "sense/variants/first_generation/orvane/saturation.h"
#include "sense/variants/first_generation/orvane/settings_cache.h"

OrvaneReports orvane_pri_reports;
OrvaneInjections orvane_pri_injections;
OrvaneFrame orvane_pri_frame;

namespace {
constexpr u32 kFrameChannel = 4, kTriggerLine = 4, kQueuedFrames = 21;
using Frame = ChipFrame<kOrvaneFrameUnits>;
static_assert(sizeof(Frame) == 472);

// What fetches a frame: its number, the samples, the status, which is cleared, and three monitors.
alignas(64) constinit std::array<u16, Frame::kWords> commands = [] {
  std::array<u16, Frame::kWords> words{};
  words[0] = select_page(0);
  words[1] = chip_command(kReadRegisters, 0x13);
  words[2] = chip_command(kStreamPort, 0xF0);
  words[218] = chip_command(kReadRegisters, 0x00, 2);
  words[220] = chip_command(kWriteRegisters, 0x00, 2);
  words[221] = words[222] = 0xFFFF;
  words[223] = chip_command(kReadRegisters, 0x48, 3);
  words[226] = kEndOfList;
  return words;
}();
FrameRing<Frame> ring;
constinit FrameChannel frames(sequencer, kFrameChannel, commands, ring.words,
                              _orvane_pri_error_log[kQueueOverflows],
                              {.trigger = kTriggerLine, .name = "orvane_pri INT"});

OrvaneSettings settings;
bool frames_flow;
struct FrameId {
  u16 counter;
  u8 position;
};
constexpr FrameId kNoFrame{0xFFFF, kOrvanePositions};
FrameId last_frame = kNoFrame;
u32 last_saturations;

// A frame with its samples in reach.
struct Taken {
  u64 time;
  u16 counter, status[2], monitors[3];
  OrvaneSample samples[kOrvaneSamples];

  OrvaneTag first() const { return {samples[0].tag}; }
};

void unpack(const Frame& frame, Taken& taken) {
  taken.time = frame.ticks();
  taken.counter = frame.words[kFrameCounter];
  std::copy_n(&frame.words[kFrameStatus], 2, taken.status);
  std::copy_n(&frame.words[kFrameMonitors], 3, taken.monitors);
  std::memcpy(taken.samples, &frame.words[kFrameSamples], sizeof taken.samples);
}

void send_raw(const Taken& frame) {
  static OrvaneRawFrame report;
  report.counter = frame.counter;
  report.time = frame.time;
  std::ranges::copy(frame.status, report.status);
  std::memcpy(report.samples, frame.samples, sizeof report.samples);
  std::ranges::copy(frame.monitors, report.monitors);
  comm_iface_send(kOptical, &report, sizeof report, kSendPlain);
}

const OrvaneSettings::Pattern& pattern_of(const Taken& frame) { return settings.at(frame.first().position); }
u32 slot_of(const Taken& frame, OrvaneTag tag) { return pattern_of(frame).slots[tag.entry]; }
std::span<OrvaneSample> samples_of(Taken& frame) {
  const u32 count = pattern_of(frame).length * kOrvaneSubMeasurements;
  return std::span(frame.samples).first(std::min(count, kOrvaneSamples));
}

void inject(Taken& frame) {
  const auto is_due = [](u8& left) { return left && left--; };
  if (is_due(orvane_pri_injections.status12)) frame.status[0] |= 1 << 12;
  const bool saturates = is_due(orvane_pri_injections.saturation), errs = is_due(orvane_pri_injections.tag8);
  if (!saturates && !errs) return;
  for (OrvaneSample& sample : samples_of(frame)) {
    OrvaneTag tag{sample.tag};
    if (saturates && settings.slots[slot_of(frame, tag)].is_watched) tag.saturated = 1;
    if (errs) tag.error8 = 1;
    sample.tag = tag.word;
  }
}

// Right after its lights were switched on, a watched slot may saturate.
bool is_settling(u64 time) {
  constexpr u64 kSettlingTime = 283'200;
  const u64 switched_on = orvane_pri_saturation.switched_on;
  return switched_on && (!orvane_pri_registers.get(kOrvaneMonitoring) || time <= switched_on + kSettlingTime);
}

// False: the frame is of no use, and neither is the chip until it has started again.
bool check_status(const Taken& frame) {
  const u16 status = frame.status[0];
  const auto has = [&](u32 bit) { return status >> bit & 1; };
  const bool is_up = _orvane_pri_state >= kOrvaneIdle;
  const struct {
    bool is_bad;
    OrvaneError error;
  } kChecks[] = {
      {has(6) && !orvane_pri_rev1_check(), kStatus6},
      {(frame.status[1] & 1) != 0, kSecondStatus0},
      {has(12) != 0, kStatus12},
      {has(13) != 0, kStatus13},
      {is_up && !(frame.monitors[1] & 1), kUnhealthy},
      {is_up && !(frame.monitors[2] & 1), kSecondUnhealthy},
      {has(2) != 0, kStatus2},
      {has(1) != 0, kStatus1},
      {has(10) != 0, kStatus10},
  };
  bool is_good = true;
  for (const auto& [is_bad, error] : kChecks) {
    if (!is_bad) continue;
    orvane_pri_count(error);
    is_good = false;
  }
  if (has(11)) orvane_pri_count(kStatus11);
  if (has(15)) orvane_pri_count(kStatus15);
  return is_good;
}

struct SampleChecks {
  bool is_good = true, has_watched = false;
};
void check_watched(OrvaneTag tag) {
  if (tag.saturated) orvane_pri_count(kWatchedSaturations);
  if (tag.error9) {
    orvane_pri_count(kTag9);
    orvane_pri_count(tag.saturated ? kTag9Saturated : kTag9Alone);
  } else if (tag.saturated) {
    orvane_pri_count(kSaturatedAlone);
  }
}
SampleChecks check_samples(Taken& frame) {
  SampleChecks checks;
  const bool is_suppressed = is_settling(frame.time) && !orvane_pri_saturation.has_tripped;
  const OrvaneSettings::Pattern& pattern = pattern_of(frame);
  for (const OrvaneSample& sample : samples_of(frame)) {
    const OrvaneTag tag{sample.tag};
    const bool is_watched = settings.slots[pattern.slots[tag.entry]].is_watched;
    checks.has_watched |= is_watched;
    if (is_watched && !is_suppressed) check_watched(tag);
    if (!is_watched && tag.saturated) orvane_pri_count(kSaturations);
    if (tag.error8) orvane_pri_count(kTag8);
    if (tag.error29) orvane_pri_count(kTag29);
    if (!tag.error28) continue;
    orvane_pri_count(kTag28);
    checks.is_good &= orvane_pri_overrides.is_direct;
  }
  return checks;
}

void watch_saturation(bool has_watched) {
  const u32 saturations = _orvane_pri_error_log[kWatchedSaturations];
  const bool increased = saturations != std::exchange(last_saturations, saturations);
  if (orvane_pri_registers.get(kOrvaneLockOut)) {
    if (has_watched) orvane_pri_control_event(0);
    orvane_pri_sat_monitor_reset();
  } else if (orvane_pri_reports.watches_saturation) {
    orvane_pri_sat_monitor(increased);
  } else {
    orvane_pri_control_event(increased);
  }
}

bool is_duplicate(const Taken& frame) {
  if (_orvane_pri_state < kOrvaneIdle) return false;
  if (_orvane_pri_state == kOrvaneStarting) last_frame = kNoFrame;
  const u8 position = static_cast<u8>(frame.first().position);
  if (frame.counter == last_frame.counter && position == last_frame.position) return true;
  last_frame = {frame.counter, position};
  return false;
}

void build_record(Taken& frame) {
  OrvaneFrame& record = orvane_pri_frame;
  record.report = kFrameRecordReport;
  record.time = frame.time;
  record.flags = (record.flags & kOrvaneRestarted) | (frame.first().configured ? u32{kOrvaneConfigured} : 0);
  record.period = settings.period;
  record.pattern = settings.pattern_of[frame.first().position];
  const OrvaneSettings::Pattern& pattern = pattern_of(frame);
  record.slots = pattern.length;
  record.temperature = frame.monitors[0];
  record.monitor = frame.monitors[1] >> 2 & 1;
  static OrvaneMeasuredSample* last_end = record.samples;
  OrvaneMeasuredSample* end = record.samples;
  for (const OrvaneSample& sample : samples_of(frame)) {
    const OrvaneTag tag{sample.tag};
    *end = settings.slots[pattern.slots[tag.entry]].samples[tag.sub];
    end->value = sample.value;
    end++->tag = sample.tag;
  }
  if (end < last_end) std::fill(end, last_end, OrvaneMeasuredSample{});
  last_end = end;
  frames_flow = true;
}

void start_over() {
  orvane_pri_reset();
  frames.drain();
}

void take(const Frame& received) {
  if (!frames.is_sound(received.words)) {
    orvane_pri_count(kBadChecksums);
    return start_over();
  }
  static Taken frame;
  unpack(received, frame);
  if (orvane_pri_reports.raw_frames && _orvane_pri_state != kOrvaneOff) send_raw(frame);
  if (frame.first().configured) {
    settings.refresh();
    orvane_pri_configuration_changed = false;
  }
  inject(frame);
  orvane_pri_registers.note(kOrvaneStatus, frame.status[0]);
  orvane_pri_registers.note(kOrvaneSecondStatus, frame.status[1]);
  if (_orvane_pri_state != kOrvaneOff && frame.status[0] & kOrvaneStarted) orvane_pri_note_restart();

  bool is_good = check_status(frame);
  if (_orvane_pri_state >= kOrvaneIdle) {
    const SampleChecks checks = check_samples(frame);
    is_good &= checks.is_good;
    watch_saturation(checks.has_watched);
  }
  if (!is_good && frames_flow) return start_over();
  if (is_duplicate(frame)) return orvane_pri_count(kDuplicates);
  build_record(frame);
  orvane_pri_state_step();
  if (!orvane_pri_overrides.is_direct) orvane_pri_wdg_kick();
}

void note_queue_level() {
  constexpr u32 kRises = 26;
  static u32 highest;
  Saturating& logged = _orvane_pri_error_log[kMostQueued];
  const u32 most = frames.most_queued();
  logged.count = std::max(logged.count, most);
  if (most > highest) orvane_pri_statistics[kRises].count += most - std::exchange(highest, most);
}

void orvane_pri_thread_main(void*) {
  static Frame frame;
  for (;;) {
    const bool is_asked = frames.wait(orvane_pri_request);
    const ProbedScope probe(kOpticalThreadProbe);
    if (is_asked) orvane_pri_serve_request();
    if (frames.has_overflown()) {
      orvane_pri_reset();
      frames.recover();
    }
    while (frames.take(&frame)) take(frame);
    note_queue_level();
  }
}

bool start() {
  if (!KSQ_thread_create("bc_optical", orvane_pri_thread_main, nullptr, nullptr, 6144, 5))
    KSQ_abort("[OrvanePri] Thread creation failed");
  if (!sequencer.table || !frames.start(kQueuedFrames) || !orvane_pri_command_start()) return false;
  orvane_pri_begin_watch();
  return true;
}
}  // namespace

START(front_end, start);

void orvane_pri_frame_cache_reset() {
  settings = {};
  last_frame = kNoFrame;
  orvane_pri_configuration_changed = false;
}
void orvane_pri_queue_drain() { frames.drain(); }

void front_end_switch_on() {
  static bool is_on;
  if (is_on) return;
  is_on = true;
  orvane_pri_dev_call(kFrameChannel, true);
  orvane_pri_power_set(1);
}

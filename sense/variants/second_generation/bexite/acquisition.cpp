#include "sense/variants/second_generation/bexite/acquisition.h"

#include <algorithm>
#include <utility>

#include "kernel/host/crashlog.h"
#include "kernel/threads/thread.h"
#include "sense/front_ends/command_words.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/probes.h"
#include "sense/platform/startup.h"
#include "sense/variants/second_generation/bexite/bexite_pri.h"
#include "sense/variants/second_generation/bexite/error_log.h"
#include "sense/variants/second_generation/bexite/supply.h"

BexiteReports bexite_pri_reports;

namespace {
constexpr u32 kFrameChannel = 4, kTriggerLine = 4, kQueuedFrames = 32;
static_assert(sizeof(BexiteFrame) == 428);

// What fetches a frame: the status, the samples, the status again, which is cleared, and a monitor.
alignas(64) constinit std::array<u16, BexiteFrame::kWords> commands = [] {
  std::array<u16, BexiteFrame::kWords> words{};
  words[0] = chip_command(kReadRegisters, 0x2C, 3);
  words[4] = chip_command(kStreamPort, 0xFD);
  words[197] = chip_command(kWriteRegisters, 0x2C, 3);
  words[198] = words[199] = words[200] = 0xFFFF;
  words[201] = chip_command(kReadRegisters, 0xF2);
  words[204] = kEndOfList;
  return words;
}();
FrameRing<BexiteFrame> ring;
Saturating overflows;
constinit FrameChannel frames(sequencer, kFrameChannel, commands, ring.words, overflows,
                              {.trigger = kTriggerLine, .name = "bexite_pri INT"});

void send_raw(const BexiteFrame& frame) {
  struct [[gnu::packed]] {
    u8 report = 0x30;
    u16 first_word;
    u64 time;
    u16 status[3];  // with what the start and the errors say
    u64 samples[kBexiteSamples];
    u8 zero = 0;
  } static report;
  static_assert(sizeof report == 402);
  report.first_word = frame.words[0];
  report.time = frame.ticks();
  std::memcpy(report.status, &frame.words[kBexiteStatusWord], sizeof report.status);
  std::memcpy(report.samples, &frame.words[kBexiteSampleWords], sizeof report.samples);
  comm_iface_send(kOptical, &report, sizeof report, kSendPlain);
}

bool counts(bool is_bad, BexiteError error) {
  if (is_bad) bexite_pri_count(error);
  return is_bad;
}

// Lamps with a supply of their own bring errors with them that are none.
bool has_bad_status(const BexiteFrame& frame) {
  const u32 status = frame.words[kBexiteStatusWord], error = frame.words[kBexiteErrorWord];
  const auto has = [=](u32 bit, BexiteError counted) { return counts(status >> bit & 1, counted); };
  bool is_bad = has(15, kStatus15) | has(2, kStatus2) | has(14, kStatus14) | has(9, kStatus9) |
                counts(error >= 0x4000, kHighErrorWords) | counts(error & 0xFC, kErrorBits) |
                has(7, kStatus7);
  if (status >> 8 & 1 && bexite_pri_ext_needed()) {
    bexite_pri_count(kExcusedStatus);
    is_bad = false;
  }
  return is_bad | has(10, kStatus10) | has(1, kStatus1);
}

bool has_bad_samples(const BexiteFrame& frame) {
  constexpr u64 kSuspicious = u64{0b11'1101} << 50;  // any of the flags below
  u64 all = 0;
  for (u32 number = 0; number < kBexiteSamples; ++number) all |= bexite_sample(frame, number).word;
  if (!(all & kSuspicious)) return false;
  constexpr u8 kPlaces[] = {2, 1, 0};  // of the three kinds in the log
  bool is_bad = false;
  for (u32 number = 0; number < kBexiteSamples; ++number) {
    const BexiteSampleWord sample = bexite_sample(frame, number);
    if (!(sample.word & kSuspicious)) continue;
    for (u32 kind = 0; kind < std::size(kPlaces); ++kind)
      if (sample.errors >> kind & 1) bexite_pri_count(kSampleErrors + kPlaces[kind]);
    is_bad |= sample.errors != 0;
    if (sample.has_selector_error && bexite_pri_ext_needed()) bexite_pri_count(kSelectorErrors);
    if (sample.is_clipped) bexite_pri_count(kClippedSamples);
  }
  return is_bad;
}

void start_over() {
  bexite_pri_reset();
  frames.drain();
}

void take(const BexiteFrame& frame) {
  static bool has_seen_one;  // the first one may be bad: the chip was in whatever state it was
  static u32 last_saturations;
  if (!frames.is_sound(frame.words)) {
    bexite_pri_count(kBadChecksums);
    return start_over();
  }
  if (bexite_pri_reports.has_strobe) {
    bexite_pri_strobe_set(1);
    bexite_pri_strobe_set(0);
  }
  const bool is_up = _bexite_pri_state != kBexiteReset;
  if (bexite_pri_reports.raw_frames && is_up) send_raw(frame);
  if (counts(is_up && frame.words[kBexiteStatusWord] & kBexiteReady, kUnexpectedResets)) return start_over();

  bexite_regs.note(kBexiteErrorState, frame.words[kBexiteErrorWord]);
  bool is_bad = has_bad_status(frame);
  if (_bexite_pri_state >= kBexiteIdle) is_bad |= has_bad_samples(frame);
  if (is_bad && has_seen_one) return start_over();
  has_seen_one = true;
  const u32 saturations = _bexite_pri_error_log[kSelectorErrors];
  bexite_pri_watch_light(saturations != std::exchange(last_saturations, saturations));

  bexite_pri_frame_parse(&frame, false);
  bexite_pri_state_step(frame);
  if (!bexite_manual_mode) bexite_pri_wdg_kick();
}

void note_queue_level() {
  static u32 highest;
  Saturating& logged = _bexite_pri_error_log[kMostQueued];
  const u32 most = frames.most_queued();
  logged.count = std::max(logged.count, most);
  if (most > highest) bexite_pri_statistic(kQueueRises).count += most - std::exchange(highest, most);
}

void bexite_pri_thread_main(void*) {
  static BexiteFrame frame;
  for (;;) {
    const bool is_asked = frames.wait(bexite_pri_request);
    const ProbedScope probe(kOpticalThreadProbe);
    if (is_asked) bexite_pri_serve_request();
    if (frames.has_overflown()) {
      bexite_pri_count(kQueueOverflows);
      bexite_pri_reset();
      frames.recover();
    }
    while (frames.take(&frame)) take(frame);
    note_queue_level();
  }
}

bool start() {
  bexite_pri_line103_set(0);
  bexite_pri_kick(1);
  if (!sequencer.table || !frames.start(kQueuedFrames) || !bexite_pri_open() || !frames.enable(true) ||
      !KSQ_thread_create("bc_optical", bexite_pri_thread_main, nullptr, nullptr, 4096, 5))
    KSQ_abort("[optical]: bexite_pri initialization failure");
  bexite_pri_begin_watch();
  return true;
}
}  // namespace

START(front_end, start);

void bexite_pri_queue_drain() { frames.drain(); }

#include "sense/variants/first_generation/orvane_aux/stream.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "kernel/host/crashlog.h"
#include "kernel/time/timesync.h"
#include "sense/front_ends/command_words.h"
#include "sense/front_ends/frame_channel.h"
#include "sense/kelsund/common/settings.h"
#include "sense/kelsund/common/thread.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/variants/first_generation/orvane_aux/orvane_aux.h"
#include "sense/variants/first_generation/orvane_aux/rates.h"

AuxStream orvane_aux_stream{.selection = 0, .rate = kFirstAuxRate};

namespace {
constexpr u32 kFrameChannel = 5, kTriggerLine = 5, kQueuedFrames = 16;
using Frame = ChipFrame<kAuxFrameUnits>;

// What fetches a frame: the status, which is cleared, the samples, and a measurement by itself.
alignas(64) constinit std::array<u16, Frame::kWords> commands = [] {
  std::array<u16, Frame::kWords> words{};
  words[0] = select_page(0);
  words[1] = chip_command(kReadRegisters, 0x00, 2);
  words[2] = chip_command(kWriteRegisters, 0x00, 2);
  words[3] = words[4] = 0xFFFF;
  words[5] = chip_command(kStreamPort, 0xF0);
  words[117] = chip_command(kStreamPort, 0xF1);
  words[124] = kEndOfList;
  return words;
}();
FrameRing<Frame> ring;

// A frame that comes while the clocks of the chip are not in step has a mark.
bool clocks_are_apart() {
  constexpr u32 kInStep = 77;
  u32 are_in_step = 1;
  ignore(KSQ_dev_timesync_0.control(kInStep, 0, &are_in_step));
  return !are_in_step;
}
constinit FrameChannel frames(sequencer, kFrameChannel, commands, ring.words,
                              _orvane_aux_error_log[kAuxOverflows],
                              {.trigger = kTriggerLine, .name = "orvane_aux INT", .marks = clocks_are_apart});

kelsund_record record;
bool has_tolerated;  // a faulty frame: the first one may be

bool is_streaming() { return _orvane_aux_state >= kAuxStreams && _orvane_aux_state <= kAuxUnused; }
bool is_single() { return _orvane_aux_state >= kAuxMeasuresSingly; }

void start_over() {
  orvane_aux_reset();
  frames.drain();
}

AuxStatus status_of(const Frame& frame) {
  return {.word = frame.words[kAuxFrameStatus] | u32{frame.words[kAuxFrameStatus + 1]} << 16};
}

void send_raw(const Frame& frame) {
  static AuxRawFrame report;
  report.time = frame.ticks();
  report.tag = kelsund_settings.raw_tag;
  report.status = status_of(frame).word;
  std::memcpy(report.samples, &frame.words[kAuxFrameSamples], sizeof report.samples);
  std::memcpy(&report.tail, &frame.words[kAuxFrameTail], sizeof report.tail);
  kelsund_iface_send(&report, sizeof report);
  ++report.sequence;
}

bool is_sound(AuxStatus status) {
  const struct {
    bool happened;
    AuxError error;
    bool is_bad;
  } kChecks[] = {
      {status.error1 != 0, kAuxStatus1, true},
      {status.error2 != 0, kAuxStatus2, true},
      {status.error4 != 0, kAuxStatus4, true},
      {status.error5 != 0, kAuxStatus5, true},
      {status.error6 != 0, kAuxStatus6, true},
      {status.note7 != 0, kAuxStatus7, false},
      {status.note8 && (_orvane_aux_state == kAuxStreams || _orvane_aux_state == kAuxMeasuresSingly),
       kAuxStatus8, false},
      {status.note9 && (_orvane_aux_state == kAuxStreams || _orvane_aux_state == kAuxMeasuresSingly),
       kAuxStatus9, false},
  };
  bool is_bad = false;
  for (const auto& [happened, error, counts] : kChecks) {
    if (!happened) continue;
    orvane_aux_count(error);
    is_bad |= counts;
  }
  return !is_bad;
}

u32 source_flags() {
  constexpr u32 kFlags[] = {0, kSampleSecondSource, kSampleFirstSource,
                            kSampleSecondSource | kSampleFirstSource};
  return kFlags[orvane_aux_stream.selection];
}

void take_samples(const Frame& frame) {
  constexpr u64 kSpacing = 46'875;  // ticks
  constexpr u32 kInWindows = kSampleIsOwn | kSampleInFirstWindow | kSampleInSecondWindow;
  record.count = is_streaming() ? kAuxSamples : 0;
  if (!record.count) {
    std::ranges::fill(record.samples, kelsund_record::Sample());
    return;
  }
  u32 common = source_flags();
  if (!orvane_aux_registers.get(kAuxStepOff)) common |= kSampleStepIsOn;
  for (u32 i = 0; i < kAuxSamples; ++i) {
    kelsund_record::Sample& sample = record.samples[i];
    std::memcpy(&sample.measured, &frame.words[kAuxFrameSamples + i * sizeof(AuxSample) / sizeof(u16)],
                sizeof sample.measured);
    const AuxTag tag = sample.measured.whole_tag();
    if (!tag.is_valid) KSQ_abort("Kelsund: unexpected empty sample");
    sample.time = frame.ticks() - (kAuxSamples - 1 - i) * kSpacing;
    sample.flags = common | (tag.is_in_windows ? kInWindows : kSampleIsOwn);
  }
}

void take_tail(const Frame& frame) {
  record.tail = {};
  if (!is_single()) return;
  record.tail = {.time = frame.ticks(), .flags = source_flags() | kSampleIsOwn, .measured = {}};
  std::memcpy(&record.tail.measured, &frame.words[kAuxFrameTail], sizeof record.tail.measured);
  if (AuxTailTag{record.tail.measured.tag}.is_valid) record.flags |= kKelsundHasTail;
}

void describe_settings() {
  constexpr u32 kSecond = 0x8000'0000, kStreamScale = 0x200'0000;
  const AuxRate& rate = kAuxRates[orvane_aux_stream.rate];
  if (is_streaming()) {
    record.first_scale = kStreamScale;
    record.second_scale = kSecond / rate.step;
  } else if (is_single()) {
    record.first_scale = record.second_scale = kSecond / rate.period;
  }
  record.range = static_cast<u8>(orvane_aux_registers.get(kAuxRange));
  record.filter = rate.filter;
  record.shift = rate.shift;
  record.value3 = static_cast<u8>(orvane_aux_registers.get(kAuxFirst.value3));
  record.value6 = static_cast<u8>(orvane_aux_registers.get(kAuxFirst.value6));
}

void build_record(const Frame& frame) {
  record.time = frame.ticks();
  record.flags &= kKelsundRestarted;
  if (frame.is_marked()) record.flags |= kKelsundLostTime;
  take_samples(frame);
  take_tail(frame);
  describe_settings();
}

void kelsund_clients_call() {
  if (!orvane_aux_is_direct) kelsund_record_client(record);
  record.flags &= ~u32{kKelsundRestarted};
}

void kelsund_client_restart() {
  static bool has_told;
  if (!std::exchange(has_told, true)) comm_iface_notify_state(kKelsund, 0);
}

void note_queue() {
  Saturating& most = _orvane_aux_error_log[kAuxMostQueued];
  if (frames.most_queued() <= most) return;
  orvane_aux_statistics[kAuxMostQueued].count += frames.most_queued() - most;
  most.count = frames.most_queued();
}

void kelsund_sample_process() {
  static Frame frame;
  if (frames.has_overflown()) {
    ++orvane_aux_statistics[kAuxOverflows];
    orvane_aux_reset();
    frames.recover();
  }
  frames.await(&frame);
  note_queue();
  if (!frames.is_sound(frame.words)) {
    orvane_aux_count(kAuxBadChecksums);
    return start_over();
  }
  if (kelsund_settings.sends_raw_frames && _orvane_aux_state != kAuxOff) send_raw(frame);

  const AuxStatus status = status_of(frame);
  if (!is_sound(status) && std::exchange(has_tolerated, true)) return start_over();
  if (_orvane_aux_state != kAuxOff && status.started) {
    orvane_aux_count(kAuxRestarts);
    orvane_aux_state_park();
  } else {
    build_record(frame);
  }
  orvane_aux_state_step(record, status, {kelsund_clients_call, kelsund_client_restart});
  if (!orvane_aux_is_direct) orvane_aux_wdg_kick();
}
}  // namespace

bool orvane_aux_dev_call(u32 on) { return !frames.enable(on); }

void orvane_aux_forget_errors() {
  std::ranges::fill(_orvane_aux_error_log, Saturating());
  frames.forget_most_queued();
}

bool kelsund_stream_start() {
  return sequencer.table && orvane_aux_start() && frames.start(kQueuedFrames) &&
         kelsund_start_thread(kelsund_sample_process);
}

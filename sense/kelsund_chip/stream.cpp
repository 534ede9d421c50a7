#include "sense/kelsund_chip/stream.h"

#include <algorithm>
#include <utility>

#include "sense/kelsund/entry_report.h"
#include "sense/kelsund/thread.h"
#include "sense/kelsund_chip/control.h"
#include "sense/kelsund_chip/errors.h"
#include "sense/kelsund_chip/lines.h"
#include "sense/kelsund_chip/link.h"
#include "sense/kelsund_chip/registers.h"
#include "sense/kelsund_chip/sync_clock.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/timebase.h"
#include "sense/variants/second_generation/bexite/bexite_pri.h"

KelsundHostMarkedPeriod kelsund_host_marked_periods[2];
KelsundScaleCalibration kelsund_scale;

bool KelsundHostMarkedPeriod::contains(u64 time) const {
  if (!is_on) return false;
  return start <= end ? time > start && time < end : time > start || time < end;
}

void KelsundHostMarkedPeriod::set_marked(bool on, u32 length, u64 now) {
  constexpr u32 kUnit = 16;
  if (on == is_open()) return;
  if (!on) {
    end = now;
    return;
  }
  start = now;
  is_on = 1;
  if (length) end = now + u64{kUnit} * length;
}

namespace {
#pragma pack(push, 1)
struct Info {
  u32 scale;
  u8 range, mode;
};
struct Entry {
  KelsundEntryHeader head;
  u16 level;
  u32 value;
};
struct RawReport {
  u8 report = 0x32;
  u64 time;
  u8 tag;
  u16 status;
  u64 samples[kKelsundSamplesPerFrame];
  u16 number;
};
#pragma pack(pop)
static_assert(sizeof(Info) == 6 && sizeof(Entry) == 18 && sizeof(RawReport) == 142);

constinit KelsundEntryReport<0x41, Info, Entry> report;
u16 next_entry;
u32 scale;
bool is_calibrated, has_seen_frame;
KelsundFrame frame;
// Level of the chip's control line C when the frame was removed from the queue. At the end of a stream,
// kls_handle_frame() sets the line to low before the last frame is reported.
bool is_run_line_2_high;

KelsundStatus status_of(const KelsundFrame& from) { return {.word = from.status}; }

void send_raw_frame() {
  static u16 number;
  RawReport raw{
      .time = frame.time, .tag = kelsund_settings.raw_tag, .status = frame.status, .number = number++};
  std::ranges::copy(frame.samples, raw.samples);
  kelsund_iface_send(&raw, sizeof raw);
}

// Returns false if the frame is unusable.
bool is_status_good(KelsundStatus status) {
  const struct {
    bool happened;
    KelsundError error;
    bool is_bad;
  } checks[] = {{status.error10 != 0, kUnknownKelsundStatusBit10, true},
                {status.error12 != 0, kUnknownKelsundStatusBit12, true},
                {status.error15 != 0, kUnknownKelsundStatusBit15, true},
                {status.error11 != 0, kUnknownKelsundStatusBit11, true},
                {status.bit9 != 0, kUnknownKelsundStatusBit9, false}};
  bool is_bad = false;
  for (const auto& [happened, error, counts] : checks) {
    if (!happened) continue;
    kelsund_count_error(error);
    is_bad |= counts;
  }
  if (kls_state == kKelsundRunning)
    for (const u64 sample : frame.samples)
      if ((sample & kKelsundSampleMarks) == kKelsundSampleMarks)
        kelsund_count_error(kKelsundSamplesMarkedByChip);
  return !is_bad;
}

bool is_out_of_range(KelsundSample sample) {
  constexpr u32 kLowest = 93, kRange = 532;
  return ((sample.level + kLowest) & 0xFFFF) > kRange;
}

// Counts the frame's samples that are out of range, even if the frame is not reported, for example while the host
// controls the chip directly.
void count_samples_out_of_range() {
  for (const u64 word : frame.samples) {
    const KelsundSample sample{word};
    if (sample.is_valid && is_out_of_range(sample)) kelsund_count_error(kKelsundSamplesOutOfRange);
  }
}

// The samples' scale depends on their rate, and is corrected with the host's calibration.
void update_sample_scale() {
  const u32 base = kls_registers.get(kKelsundFastSampleRate) ? 0x400 : 0x200;
  is_calibrated = kelsund_scale.is_known;
  if (!is_calibrated) {
    scale = base << 16;
    return;
  }
  const u32 divisor = bexite_pri.monitor >> 4 & 0xFF;
  u64 value = base * static_cast<u64>(kelsund_scale.offset / 10 + 65536);
  if (divisor) value = value * kelsund_scale.factor / divisor;
  scale = static_cast<u32>(value);
}

enum EntryFlag : u32 {
  kRunLine2IsLow = 0x40,
  kUnknownSampleBit59 = 0x100,
  kInFirstHostMarkedPeriod = 0x200,
  kInSecondHostMarkedPeriod = 0x400,
  kCalibrated = 0x800
};
enum EntryDetailFlag : u32 {
  kUnknownDetailBit1 = 0x2,
  kOutOfRange = 0x4,
  kUnknownDetailBit5 = 0x20,
  kUnknownDetailStatusBit9 = 0x40,
  kCrownHeld = 0x80
};
constexpr u32 flag_if(u64 bit, u32 flag) { return bit ? flag : 0; }

// Returns the part that all entries of a frame have in common.
KelsundEntryHeader common_entry_header() {
  return {.flags = flag_if(!is_run_line_2_high, kRunLine2IsLow) | flag_if(is_calibrated, kCalibrated) |
                   flag_if(kelsund_settings.shares_clock, kKelsundSharedClock),
          .detail =
              flag_if(status_of(frame).bit9, kUnknownDetailStatusBit9) | flag_if(frame.is_held, kCrownHeld)};
}

u32 confirm_pending_mode() {
  if (!kelsund_mode.is_change_pending()) return 0;
  kelsund_mode_settle();
  if (!kelsund_mode.current) return kKelsundLastEntry;
  next_entry = 0;
  return kKelsundFirstEntry;
}

void kelsund_frame_report(bool is_after_restart) {
  const u32 stream_flags = confirm_pending_mode();
  const u64 time = frame.time * 64 / 46875;
  const s32 unit = kls_registers.get(kKelsundFastSampleRate) ? 32 : 64,
            reference = kls_registers.get(kKelsundReferenceSample);
  const Info info{scale, static_cast<u8>(kls_registers.get(kKelsundMeasurementRange)),
                  static_cast<u8>(kls_registers.get(kKelsundMode))};
  const KelsundEntryHeader common = common_entry_header();
  const auto is_valid = [](u64 word) { return KelsundSample{word}.is_valid != 0; };
  const u32 count = static_cast<u32>(std::ranges::count_if(frame.samples, is_valid));
  for (u32 i = 0, number = 0; i < kKelsundSamplesPerFrame; ++i) {
    const KelsundSample sample{frame.samples[i]};
    if (!sample.is_valid) continue;
    const u64 sample_time = time + static_cast<u64>(s64{static_cast<s32>(i) - reference} * unit);
    const bool is_first = number == 0, is_last = ++number == count, is_out = is_out_of_range(sample);
    Entry entry{
        .head = common, .level = static_cast<u16>(+sample.level), .value = static_cast<u32>(sample.word)};
    entry.head.sequence = next_entry++;
    entry.head.flags |=
        flag_if(is_first, stream_flags & kKelsundFirstEntry) |
        flag_if(is_first && is_after_restart, kKelsundAfterRestart) |
        flag_if(is_last, stream_flags & kKelsundLastEntry) | flag_if(sample.bit59, kUnknownSampleBit59) |
        flag_if(kelsund_host_marked_periods[0].contains(sample_time), kInFirstHostMarkedPeriod) |
        flag_if(kelsund_host_marked_periods[1].contains(sample_time), kInSecondHostMarkedPeriod);
    entry.head.detail |= flag_if(sample.detail_bit1, kUnknownDetailBit1) | flag_if(is_out, kOutOfRange) |
                         flag_if(sample.detail_bit5, kUnknownDetailBit5);
    report.append(entry, info, sample_time);
  }
}

void kelsund_state_notify_once() {
  static bool is_notified;
  if (!std::exchange(is_notified, true)) comm_iface_notify_state(kKelsund, 0);
}

void restart_stream() {
  kls_stream_restart();
  kls_queue_drain();
}

void kls_frame_process() {
  constexpr KelsundCallbacks kCallbacks{kelsund_frame_report, kelsund_state_notify_once, update_sample_scale};
  const bool has_frame = kls_wait_for_frame(&frame);
  const LockGuard guard(kls_lock);
  if (kls_test_and_clear_overflow()) {
    restart_stream();
    return;
  }
  if (!has_frame) {
    kls_handle_wake(kCallbacks);
    return;
  }
  if (!has_valid_checksums({kls_frame_commands(), 2 * kKelsundFrameWordPairCount}, frame.words())) {
    kelsund_count_error(kKelsundBadChecksums);
    restart_stream();
    return;
  }
  if (kelsund_settings.sends_raw_frames && kls_state != kKelsundHalted) send_raw_frame();
  const KelsundStatus status = status_of(frame);
  if (!is_status_good(status) && std::exchange(has_seen_frame, true)) {
    restart_stream();
    return;
  }
  has_seen_frame = true;
  if (!status.has_stopped) count_samples_out_of_range();
  is_run_line_2_high = kls_line_get(kKelsundRunLine2);
  kls_handle_frame(status, kCallbacks);
}
}  // namespace

bool kls_stream_start() {
  kls_clock_init();
  return kls_control_start() && kelsund_start_thread(kls_frame_process);
}

#include "display/cpu/timestamp_queue.h"

#include <algorithm>
#include <limits>

#include "display/library/log.h"
#include "display/platform/gxv_boot_args.h"
#include "kernel/time/timer.h"

namespace GXV {
namespace {
using Clock = WordRegister<0x4'4004>;
using ClockLowWord = WordRegister<0x4'4020>;
using ClockHighWord = WordRegister<0x4'4024>;
using DueTimeLowWord = WordRegister<0x4'4814>;
using DueTimeHighWord = WordRegister<0x4'4818>;
using CommandLowWord = WordRegister<0x4'481C>;
using CommandHighWord = WordRegister<0x4'4820>;
using PushCommand = WordRegister<0x4'4824>;
union QueueEntry {
  static constexpr u32 offset = 0x4'4828;
  u32 word = 1 << 30;
  Field32<16, 19> frame;
  Bit32<22> measures_wear_in_always_on_mode;
};
using ModeRequest = WordRegister<0x4'580C>;
using ModeChangeStatus = WordRegister<0x4'5828>;
}  // namespace

void UPTSQ_Hal_v1::start_timebase() {
  measures_offset_ = !gxv_boot_arg("gxv_no_m3_offset", 0);
  if (!measures_offset_) log_error("GXV: skipping M3 TimeBase offset detection\n");
  stream_.writeDirect(Clock{0});
  stream_.writeDirect(Clock{1});
  detect_timebase_offset_fast();
  log_error("GXV: timebase_offset = %lld\n", static_cast<long long>(offset_));
}

// Measures the difference between the clocks several times. The smallest difference has the shortest delay between
// reading the two clocks, so it is the most precise one.
void UPTSQ_Hal_v1::detect_timebase_offset_fast() {
  constexpr int kSamples = 8;
  if (!measures_offset_) return;
  s64 offset = std::numeric_limits<s64>::max();
  for (int i = 0; i < kSamples; ++i) {
    const u64 high = stream_.read<ClockHighWord>().word, low = stream_.read<ClockLowWord>().word;
    offset = std::min(offset, static_cast<s64>(_ksq_timebase_now() - (high << 32 | low)));
  }
  offset_ = offset;
  if (on_offset_measured) on_offset_measured(offset);
}

void UPTSQ_Hal_v1::post(const Entry& entry) {
  detect_timebase_offset_fast();
  const s64 due = static_cast<s64>(entry.due) - offset_;
  const u64 time = due > 0 ? static_cast<u64>(due) : 0;
  stream_.writeDirect(DueTimeLowWord{static_cast<u32>(time)});
  stream_.writeDirect(DueTimeHighWord{static_cast<u32>(time >> 32)});
  stream_.writeDirect(CommandLowWord{static_cast<u32>(entry.command)});
  stream_.writeDirect(CommandHighWord{static_cast<u32>(entry.command >> 32)});
  stream_.writeDirect(PushCommand{entry.push_command});
  QueueEntry control;
  control.frame = entry.frame;
  control.measures_wear_in_always_on_mode = entry.measures_wear_in_always_on_mode;
  stream_.write_release(control);
}

void UPTSQ_Hal_v1::request_mode_change() {
  stream_.writeDirect(ModeChangeStatus{1});
  stream_.writeDirect(ModeRequest{1});
}

}  // namespace GXV

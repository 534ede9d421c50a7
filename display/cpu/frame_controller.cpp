#include "display/cpu/frame_controller.h"

#include <limits>

#include "display/library/boot_arg.h"
#include "display/library/log.h"
#include "display/library/trace.h"

namespace GXV {

void CmdModeMailboxHandler::set_event_mask(u32 kinds) {
  gate_.runAction([&] { kinds_ = kinds; });
}

bool CmdModeMailboxHandler::serve(Slot slot) {
  switch (slot.command) {
    case kEvent: return take_event(slot.entry), true;
    case kActive: return take_frame(slot.entry), true;
    case kInfo: return take_info(slot.entry), true;
    default: return false;
  }
}

u64 CmdModeMailboxHandler::read_time(u32 high, u32 low, u32 index) const {
  const u32 place = index * static_cast<u32>(sizeof(u32));
  return u64{hal().read_data(high + place)} << 32 | hal().read_data(low + place);
}

template <typename Tell>
void CmdModeMailboxHandler::tell(const Tell& tell) {
  static_cast<void>(worker_->startThreadWithAction(tell));
}

void CmdModeMailboxHandler::take_event(u32 index) {
  constexpr u32 kTimeHigh = 0x8684, kTimeLow = 0x8704, kKinds = 0x8784, kValues = 0x8884, kDrops = 0x8904;
  union Kind {
    u32 word = 0;
    Field32<0, 4> kind;
    Field32<8, 15> code;
  };
  const u32 place = index * static_cast<u32>(sizeof(u32));
  take_drops(kDrops);
  const u64 time = read_time(kTimeHigh, kTimeLow, index);
  const Kind kind{hal().read_data(kKinds + place)};
  const u32 value = hal().read_data(kValues + place);
  const u64 local = time + static_cast<u64>(__atomic_load_n(&time_offset_, __ATOMIC_RELAXED));
  trace(0x3180'0140, kind.code | kind.kind << 16, local >> 32, static_cast<u32>(local), value);
  if (!(kinds_ >> kind.kind & 1)) return;
  struct Event {
    CmdModeMailboxHandler* handler;
    u64 time;
    u32 kind, value, generation;
    void operator()() const {
      if (generation != __atomic_load_n(&handler->generation_, __ATOMIC_RELAXED)) return;
      handler->listener_.controller_event({time, kind >> 8, kind & 0xFF, value});
    }
  };
  tell(Event{this, time, kind.kind << 8 | kind.code, value, generation_});
}

void CmdModeMailboxHandler::take_frame(u32 index) {
  constexpr u32 kTimeHigh = 0x84FC, kTimeLow = 0x857C, kFrames = 0x85FC, kDrops = 0x867C;
  take_drops(kDrops);
  struct Shown {
    CmdModeMailboxHandler* handler;
    u64 time;
    u32 frame, generation;
    void operator()() const {
      if (generation != __atomic_load_n(&handler->generation_, __ATOMIC_RELAXED)) return;
      handler->listener_.frame_shown(frame, time);
    }
  };
  const u32 frame = hal().read_data(kFrames + index * static_cast<u32>(sizeof(u32))) & 0xF;
  tell(Shown{this, read_time(kTimeHigh, kTimeLow, index), frame, generation_});
}

void CmdModeMailboxHandler::take_info(u32 index) {
  constexpr u32 kTimeHigh = 0x8E1C, kTimeLow = 0x8E9C, kFrames = 0x8F1C, kFigures = 0x8F9C, kMore = 0x901C,
                kDrops = 0x909C;
  take_drops(kDrops);
  struct Info {
    CmdModeMailboxHandler* handler;
    u64 time;
    u32 frame, figures, more;
    void operator()() const {
      handler->listener_.frame_info(
          {.time = time,
           .low_figure = static_cast<u16>(figures),
           .frame = static_cast<u8>(frame >> 16 & 0xF),
           .figures = {static_cast<u8>(figures >> 24), static_cast<u8>(figures >> 16)},
           .more = {static_cast<u8>(more >> 24), static_cast<u8>(more >> 16)}});
    }
  };
  const u32 place = index * static_cast<u32>(sizeof(u32));
  const Info info{this, read_time(kTimeHigh, kTimeLow, index), hal().read_data(kFrames + place),
                  hal().read_data(kFigures + place), hal().read_data(kMore + place)};
  trace(0x3180'0184, info.frame >> 16 & 0xF, info.more, info.time >> 32, static_cast<u32>(info.time));
  tell(info);
}

// The queue

namespace {
using Clock = FigureRegister<0x4'4004>;
using ClockLow = FigureRegister<0x4'4020>;
using ClockHigh = FigureRegister<0x4'4024>;
using DueLow = FigureRegister<0x4'4814>;
using DueHigh = FigureRegister<0x4'4818>;
using CommandLow = FigureRegister<0x4'481C>;
using CommandHigh = FigureRegister<0x4'4820>;
using PushWord = FigureRegister<0x4'4824>;
union QueueEntry {
  static constexpr u32 offset = 0x4'4828;
  u32 word = 1 << 30;
  Field32<16, 19> frame;
  Bit32<22> counts_always_on;
};
using ModeRequest = FigureRegister<0x4'580C>;
using ModeChanged = FigureRegister<0x4'5828>;
}  // namespace

void UPTSQ_Hal_v1::start_timebase() {
  stream_.write_direct(Clock{0});
  stream_.write_direct(Clock{1});
  detect_timebase_offset_fast();
  log_error("GXV: timebase_offset = %lld\n", static_cast<long long>(offset_));
}

// The smallest of several has waited least between the two clocks.
void UPTSQ_Hal_v1::detect_timebase_offset_fast() {
  constexpr int kSamples = 8;
  if (gxv_boot_arg("gxv_no_m3_offset", 0)) return;
  s64 offset = std::numeric_limits<s64>::max();
  for (int i = 0; i < kSamples; ++i) {
    const u64 high = stream_.read<ClockHigh>().word, low = stream_.read<ClockLow>().word;
    offset = std::min(offset, static_cast<s64>(_ksq_timebase_now() - (high << 32 | low)));
  }
  offset_ = offset;
}

void UPTSQ_Hal_v1::post(const Entry& entry) {
  detect_timebase_offset_fast();
  const s64 due = static_cast<s64>(entry.due) - offset_;
  const u64 time = due > 0 ? static_cast<u64>(due) : 0;
  stream_.write_direct(DueLow{static_cast<u32>(time)});
  stream_.write_direct(DueHigh{static_cast<u32>(time >> 32)});
  stream_.write_direct(CommandLow{static_cast<u32>(entry.command)});
  stream_.write_direct(CommandHigh{static_cast<u32>(entry.command >> 32)});
  stream_.write_direct(PushWord{entry.push_word});
  QueueEntry control;
  control.frame = entry.frame;
  control.counts_always_on = entry.counts_always_on;
  stream_.write_direct(control);
}

void UPTSQ_Hal_v1::request_mode_change() {
  stream_.write_direct(ModeChanged{1});
  stream_.write_direct(ModeRequest{1});
}

}  // namespace GXV

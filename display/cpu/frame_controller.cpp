#include "display/cpu/frame_controller.h"

#include "display/library/log.h"
#include "display/library/trace.h"

namespace GXV {

namespace {
template <typename Callback>
void set_callback_once(Callback& target, Callback callback, const char* kind) {
  if (target) {
    log_error("GXV: can't change %s handler if it's set already\n", kind);
    return;
  }
  target = std::move(callback);
}
}  // namespace

void CmdModeMailboxHandler::set_event_callback(EventCallback callback) {
  set_callback_once(event_callback_, std::move(callback), "event");
}
void CmdModeMailboxHandler::set_info_callback(FrameInfoCallback callback) {
  set_callback_once(info_callback_, std::move(callback), "info");
}
void CmdModeMailboxHandler::set_active_callback(FrameActiveCallback callback) {
  set_callback_once(active_callback_, std::move(callback), "active");
}

void CmdModeMailboxHandler::outbox_read_callback(u32 message) {
  trace(TraceCode::controller_message, message);
  MailboxHandler::outbox_read_callback(message);
}
void CmdModeMailboxHandler::message_sent(u32 message) { trace(TraceCode::controller_answer, message); }

bool CmdModeMailboxHandler::handle_command(Slot slot) {
  switch (slot.command) {
    case kReportEvent: handle_event(slot.entry); return true;
    case kReportFrameActive: handle_frame(slot.entry); return true;
    case kReportFrameInfo: handle_frame_info(slot.entry); return true;
    default: return false;
  }
}

u64 CmdModeMailboxHandler::read_time(u32 high, u32 low, u32 index) const {
  const u32 place = index * static_cast<u32>(sizeof(u32));
  return u64{hal().read_data(high + place)} << 32 | hal().read_data(low + place);
}

template <typename Action>
void CmdModeMailboxHandler::post(const Action& action) {
  static_cast<void>(worker_->startThreadWithAction(action));
}

void CmdModeMailboxHandler::handle_event(u32 index) {
  constexpr u32 kTimeHigh = 0x8684, kTimeLow = 0x8704, kKinds = 0x8784, kFigures = 0x8804, kValues = 0x8884,
                kDrops = 0x8904;
  union EventKind {
    u32 word = 0;
    Field32<0, 4> kind;
    Field32<8, 15> code;
    Field32<16, 31> figure;
  };
  const u32 place = index * static_cast<u32>(sizeof(u32));
  read_and_clear_drop_count(kDrops);
  const u64 time = read_time(kTimeHigh, kTimeLow, index);
  const EventKind kind{hal().read_data(kKinds + place)};
  const u32 value = hal().read_data(kValues + place);
  const u64 local = time + static_cast<u64>(__atomic_load_n(&time_offset_, __ATOMIC_RELAXED));
  const u32 event = kind.code | kind.kind << 16, figures = hal().read_data(kFigures + place);
  const u64 now = _ksq_timebase_now();
  trace(TraceCode::controller_event, event, local >> 32, static_cast<u32>(local), value);
  trace(TraceCode::controller_event_received, event, now >> 32, static_cast<u32>(now), 0);
  trace(TraceCode::controller_event_arguments, event, u32{kind.figure}, figures >> 16 & 0xFF,
        figures & 0xFFFF);
  if (!(event_kinds_ >> kind.kind & 1) || !event_callback_) return;
  struct PendingEvent {
    CmdModeMailboxHandler* handler;
    u64 time;
    u32 kind, value, outbox_generation;
    void operator()() const {
      if (outbox_generation != handler->outbox_generation()) return;
      handler->event_callback_({time, kind >> 8, kind & 0xFF, value});
    }
  };
  post(PendingEvent{this, time, kind.kind << 8 | kind.code, value, outbox_generation()});
}

void CmdModeMailboxHandler::handle_frame(u32 index) {
  constexpr u32 kTimeHigh = 0x84FC, kTimeLow = 0x857C, kFrames = 0x85FC, kDrops = 0x867C;
  if (!active_callback_) {
    log_error("%s: m_active_callback is null\n", "activeq_callback_notify_gated");
    return;
  }
  read_and_clear_drop_count(kDrops);
  struct ActiveFrameCall {
    CmdModeMailboxHandler* handler;
    u64 time;
    u32 frame, outbox_generation;
    void operator()() const {
      if (outbox_generation != handler->outbox_generation()) return;
      handler->active_callback_(frame, time);
    }
  };
  const u32 frame = hal().read_data(kFrames + index * static_cast<u32>(sizeof(u32))) & 0xF;
  post(ActiveFrameCall{this, read_time(kTimeHigh, kTimeLow, index), frame, outbox_generation()});
}

void CmdModeMailboxHandler::handle_frame_info(u32 index) {
  constexpr u32 kTimeHigh = 0x8E1C, kTimeLow = 0x8E9C, kFrames = 0x8F1C, kFigures = 0x8F9C, kMore = 0x901C,
                kDrops = 0x909C;
  if (!info_callback_) return;
  read_and_clear_drop_count(kDrops);
  struct Info {
    CmdModeMailboxHandler* handler;
    u64 time;
    u32 frame, values, more_values;
    void operator()() const {
      handler->info_callback_(
          {.time = time,
           .low_value = static_cast<u16>(values),
           .frame = static_cast<u8>(frame >> 16 & 0xF),
           .values = {static_cast<u8>(values >> 24), static_cast<u8>(values >> 16)},
           .more_values = {static_cast<u8>(more_values >> 24), static_cast<u8>(more_values >> 16)}});
    }
  };
  const u32 place = index * static_cast<u32>(sizeof(u32));
  const Info info{this, read_time(kTimeHigh, kTimeLow, index), hal().read_data(kFrames + place),
                  hal().read_data(kFigures + place), hal().read_data(kMore + place)};
  trace(TraceCode::controller_frame_info, info.frame >> 16 & 0xF, info.more_values, info.time >> 32,
        static_cast<u32>(info.time));
  post(info);
}

}  // namespace GXV

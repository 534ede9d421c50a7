// The small processor that runs the frames, so that this core sleeps between them: it takes them from a queue when their
// time has come, has the engine write their registers, and tells when they are on the glass.
#pragma once
#include <functional>

#include "display/cpu/mailbox_handler.h"
#include "display/library/scheduler.h"
#include "display/protocol/frame_info.h"

namespace GXV {

struct ControllerEvent {
  u64 time;  // of its clock
  u32 kind, code;
  u32 value;
};

class CmdModeMailboxHandler final : public MailboxHandler {
 public:
  using EventCallback = std::function<void(const ControllerEvent& event)>;
  using InfoCallback = std::function<void(const FrameInfo& info)>;
  using ActiveCallback = std::function<void(u32 frame, u64 time)>;  // it is on the glass

  CmdModeMailboxHandler() : MailboxHandler({0x80F4, 0x82F4, 0x84F4, "apt"}) {}
  u32 type_tag() const override { return 'CMBX'; }

  // Before it is enabled, and once. They run on a thread of their own; of what was said before the outbox was disabled only
  // the figures are still told.
  void set_event_callback(EventCallback callback);
  void set_info_callback(InfoCallback callback);
  void set_active_callback(ActiveCallback callback);
  void set_event_mask_gated(u32 kinds) { kinds_ = kinds; }  // of which the callback hears
  void set_time_offset(s64 ticks) { __atomic_store_n(&time_offset_, ticks, __ATOMIC_RELAXED); }  // for traces

 private:
  void outbox_read_callback(u32 message) override;
  void message_sent(u32 message) override;
  bool serve(Slot slot) override;
  void take_event(u32 index);
  void take_frame(u32 index);
  void take_info(u32 index);
  template <typename Tell>
  void tell(const Tell& tell);
  u64 read_time(u32 high, u32 low, u32 index) const;

  EventCallback event_callback_;
  InfoCallback info_callback_;
  ActiveCallback active_callback_;
  const Ref<UPAsynchronousScheduler> worker_ =
      UPAsynchronousScheduler::create("gxv_mailbox_async", 16384, 18);
  u32 kinds_ = 0;
  s64 time_offset_ = 0;
};

}  // namespace GXV

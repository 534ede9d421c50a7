// The small processor that runs the frames, so that this core sleeps between them: it takes them from a queue when their
// time has come, has the engine write their registers, and tells when they are on the glass.
#pragma once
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
  // On a thread of its own; what was said before it was disabled is not told any more.
  class Listener {
   public:
    virtual void controller_event(const ControllerEvent& event) = 0;
    virtual void frame_shown(u32 frame, u64 time) = 0;  // of its clock
    virtual void frame_info(const FrameInfo& info) = 0;

   protected:
    ~Listener() = default;
  };

  explicit CmdModeMailboxHandler(Listener& listener)
      : MailboxHandler({0x80F4, 0x82F4, 0x84F4, "apt"}), listener_(listener) {}
  u32 type_tag() const override { return 'CMBX'; }

  void set_event_mask_gated(u32 kinds) { kinds_ = kinds; }  // that the listener hears of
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

  Listener& listener_;
  const Ref<UPAsynchronousScheduler> worker_ =
      UPAsynchronousScheduler::create("gxv_mailbox_async", 16384, 18);
  u32 kinds_ = 0;
  s64 time_offset_ = 0;
};

}  // namespace GXV

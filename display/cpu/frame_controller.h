// The small processor that starts the frames, so that this core can sleep between them. The processor takes each frame
// from a queue when the frame is due, starts the hardware that writes the frame's registers, and reports when the frame
// is displayed.
#pragma once
#include <functional>

#include "display/cpu/mailbox_handler.h"
#include "display/library/scheduler.h"
#include "display/protocol/frame_info.h"

namespace GXV {

struct ControllerEvent {
  u64 time;  // time on the processor's clock
  u32 kind, code;
  u32 value;
};

class CmdModeMailboxHandler final : public MailboxHandler {
 public:
  using EventCallback = std::function<void(const ControllerEvent& event)>;
  using FrameInfoCallback = std::function<void(const FrameInfo& info)>;
  using FrameActiveCallback = std::function<void(u32 frame, u64 time)>;  // called when the frame is displayed

  CmdModeMailboxHandler() : MailboxHandler({0x80F4, 0x82F4, 0x84F4, "apt"}) {}
  u32 type_tag() const override { return 'CMBX'; }

  // Each callback can be set only once, and only before the handler is enabled. The callbacks run on a separate thread.
  // When the outbox is disabled, messages that were already received are discarded, except those for the info callback.
  void set_event_callback(EventCallback callback);
  void set_info_callback(FrameInfoCallback callback);
  void set_active_callback(FrameActiveCallback callback);
  void set_event_mask_gated(u32 kinds) { event_kinds_ = kinds; }  // selects the events for the callback
  // Sets the difference between this core's clock and the processor's, which is added to the times in traces.
  void set_time_offset(s64 ticks) { __atomic_store_n(&time_offset_, ticks, __ATOMIC_RELAXED); }

 private:
  void outbox_read_callback(u32 message) override;
  void message_sent(u32 message) override;
  bool handle_command(Slot slot) override;
  void handle_event(u32 index);
  void handle_frame(u32 index);
  void handle_frame_info(u32 index);
  template <typename Action>
  void post(const Action& action);  // runs the action on the worker thread
  u64 read_time(u32 high, u32 low, u32 index) const;

  EventCallback event_callback_;
  FrameInfoCallback info_callback_;
  FrameActiveCallback active_callback_;
  const Ref<UPAsynchronousScheduler> worker_ =
      UPAsynchronousScheduler::create("gxv_mailbox_async", 16384, 18);
  u32 event_kinds_ = 0;
  s64 time_offset_ = 0;
};

}  // namespace GXV

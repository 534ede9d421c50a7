// Controls the hardware queue of the link to the panel. This core can write the registers of the link's controller
// directly or through the queue, which writes them synchronously with the frames.
#include <cstdio>

#include "display/dsi/guards.h"
#include "display/dsi/poll.h"
#include "display/dsi/report.h"

namespace {
constexpr int kTimeoutSeconds = kHardwareTimeout / 1'000'000;

[[noreturn, gnu::format(printf, 1, 2)]] void stop(const char* format, ...) {
  char text[128];
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  ZLKPanic(text);
}
}  // namespace

u64 PanelLink::queue_event_registers_offset() const {
  return configuration_.version == 4 ? 0x3F88 - 0x44 : 0;
}

void PanelLink::check_queue_state(bool is_on) const {
  const u32 state = read<DsiQueueEnable>(hardware_.queue).word;
  if ((state != 0) != is_on)
    stop("Inconsistent state _swmprEnabled %d, kSWMPR_ENABLE 0x%x", uses_queue_, state);
}

IoStatus PanelLink::enableSWMPR(bool enable) {
  const bool was_up = getLinkStatus();
  const Transaction transaction(*this);
  return workloop_->runAction([&] {
    // Another thread may have switched the link off while this one waited for the end of a transaction.
    return was_up && !is_up_ ? IoStatus::offline : switch_queue(enable);
  });
}

IoStatus PanelLink::switch_queue(bool enable) {
  ZLK_ASSERT(is_up_, "getLinkStatus()");
  const LinkUserGuard use(*this);
  if (!configuration_.has_queue) {
    AV_LOG_FOR(AVClass::controller, kAvError, __func__, "SWMPR not supported");
    return report("enable SWMPR", IoStatus::unsupported);
  }
  const bool is_on = read<DsiQueueEnable>(hardware_.queue).word;
  if (is_on == enable)
    ZLKPanic(enable ? "Enabling SWMPR when is already enabled" : "Disabling SWMPR when is already disabled");
  IoStatus status = IoStatus::ok;
  if (enable) {
    write(hardware_.queue, DsiQueueEnable{1});
  } else {
    const auto on_timeout = [](u32 events) {
      stop("Timing out on DMM Exit. Waited %d s. kSWMPR_INTERRUPT:0x%x", kTimeoutSeconds, events);
    };
    status = report("isDMMExited", run_queue_command([](auto& events) { events.exited = true; },
                                                     DsiQueueExitRequest{1}, has_exited_, on_timeout));
    write(hardware_.queue, DsiQueueEnable{0});
    read<DsiQueueEnable>(hardware_.queue);
  }
  uses_queue_ = enable;
  return status;
}

IoStatus PanelLink::commit_queue() {
  const auto on_timeout = [this](u32 events) {
    stop("Timing out on commit. Waited %d s. kSWMPR_INTERRUPT(0x%x):0x%x", kTimeoutSeconds,
         static_cast<u32>(DsiQueueStatus::offset + queue_event_registers_offset()), events);
  };
  return report("isCommitDone", run_queue_command([](auto& events) { events.committed = true; },
                                                  DsiQueueCommitRequest{1}, has_committed_, on_timeout));
}

// Starts an operation and sleeps until its interrupt arrives.
template <typename Select, typename Command, typename OnTimeout>
IoStatus PanelLink::run_queue_command(Select select, Command command, bool& is_done, OnTimeout on_timeout) {
  DsiQueueStatus event;
  select(event);
  write(hardware_.queue, event, queue_event_registers_offset());
  modify<DsiQueueMask>(hardware_.queue, select, queue_event_registers_offset());
  write(hardware_.queue, command);
  while (!is_done && is_up_)
    if (workloop_->sleep(&is_done, kHardwareTimeout) == IoStatus::timed_out && !is_done)
      on_timeout(read<DsiQueueStatus>(hardware_.queue, queue_event_registers_offset()).word);
  const IoStatus status = is_done ? IoStatus::ok : IoStatus::offline;
  if (event.committed) {  // otherwise, the next packet could find this event and not wait for its own
    read<DsiQueueState>(hardware_.queue);
    write(hardware_.queue, event, queue_event_registers_offset());
  }
  modify<DsiQueueMask>(
      hardware_.queue, [&](DsiQueueMask& mask) { mask.word &= ~event.word; }, queue_event_registers_offset());
  is_done = false;
  return status;
}

bool PanelLink::handle_queue_interrupt() {
  if (!is_up_) return false;
  const auto events = read<DsiQueueStatus>(hardware_.queue, queue_event_registers_offset());
  write(hardware_.queue, events, queue_event_registers_offset());
  // If only the image has restarted, this can be an event that its previous run has waited for.
  if (!uses_queue_) return true;
  const auto set_flag = [](bool has_happened, bool& flag) {
    if (!has_happened) return;
    flag = true;
    ZLKWorkloop::wakeup(&flag);
  };
  set_flag(events.exited, has_exited_);
  set_flag(events.committed, has_committed_);
  return true;
}

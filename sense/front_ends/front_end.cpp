#include "sense/front_ends/front_end.h"

#include <algorithm>
#include <utility>

#include "sense/platform/watchdog.h"

// Enables the channel and restarts the chip. The chip shares its power pin with other chips, so it may have started
// earlier, when the channel could not receive its start signal yet.
void FrontEnd::switch_on() {
  if (std::exchange(is_on_, true)) return;
  channel_.enable(true);
  must_restart_ = true;
  wake();
}

void FrontEnd::restart() {
  if (!must_restart_) count(Fault::restart);
  must_restart_ = true;
  wake();
}

void FrontEnd::on_watchdog_timeout() {
  if (is_direct) return;
  count(Fault::timeout);
  is_silent_ = true;
  restart();
}

void FrontEnd::kick_watchdog() { wdg_kick(watchdog_); }

void FrontEnd::handle_next_event() {
  const bool is_requested = channel_.wait(request_);
  const ProbedScope probe(probe_);
  if (channel_.has_overflowed()) {
    count(Fault::overflow);
    restart();
  }
  if (must_restart_) {
    power_cycle();
    must_restart_ = false;  // not earlier, since requests must be refused while the chip is off
    channel_.drain();
  }
  if (channel_.has_overflowed()) channel_.recover();
  if (is_requested) handle_request();
  while (!must_restart_ && process_next_frame()) is_silent_ = false;
  const u32 level = channel_.max_queued_frames();
  record_queue_level(level, max_queue_level_.raise_to(level));
  // Frames are expected from the time when the chip is switched on until it is idle.
  wdg_set_active(watchdog_, is_on_ && !is_idle() && !is_direct);
}

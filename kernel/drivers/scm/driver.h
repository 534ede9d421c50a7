// Functions shared by the files of the sequencer's driver.
#pragma once
#include "kernel/drivers/scm/registers.h"
#include "kernel/drivers/scm/sequencer.h"
#include "kernel/time/timer.h"

namespace sequencer {

// Waits until the condition holds. Returns false if it does not hold after `ticks`.
template <typename Condition>
bool wait_until(u64 ticks, Condition condition) {
  if (condition()) return true;
  const u64 start = _ksq_timebase_now();
  while (_ksq_timebase_now() - start < ticks)
    if (condition()) return true;
  return condition();
}

KSQ_status power_up(Sequencer& scm);
void power_down(Sequencer& scm);
void set_sequencer_enabled(Sequencer& scm, bool on);

KSQ_status configure(Sequencer& scm, const scm_channel_config& config);
// Returns whether the channel was enabled before.
bool set_enabled(const Sequencer& scm, u32 channel, bool on);
// Frees the result ring, so that later runs store no results.
void release_ring(const Sequencer& scm, u32 channel);

// Disables a channel while its memory changes.
class PausedChannel {
 public:
  PausedChannel(const Sequencer& scm, u32 channel)
      : scm_(scm), channel_(channel), was_enabled_(set_enabled(scm, channel, false)) {}
  ~PausedChannel() {
    if (was_enabled_) set_enabled(scm_, channel_, true);
  }
  PausedChannel(const PausedChannel&) = delete;

 private:
  const Sequencer& scm_;
  const u32 channel_;
  const bool was_enabled_;
};
inline bool is_ready(Registers registers, u32 channel) { return read<Control>(registers, at(channel)).ready; }

// The first three functions are interrupt handlers. recover() is called by the sequencer's parent device, which
// controls the serial link, after a failure of the link.
void handle_threshold_interrupt(void* scm);
void handle_done_interrupt(void* scm);
void handle_error_interrupt(void* scm);
void recover(void* scm);
void call_handler(Sequencer& scm, u32 channel, KSQ_scm_event event);

}  // namespace sequencer

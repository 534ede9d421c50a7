// A channel of the sequencer to the touch controller. Each run sends and receives the same number of words.
#pragma once
#include <span>

#include "sense/platform/chip_channel.h"
#include "sense/platform/devices.h"

class TouchControllerChannel {
 public:
  constexpr TouchControllerChannel(u32 number, std::span<u32> sent, std::span<u32> received)
      : sent_(sent), number_(number), received_(received) {}

  // The firmware starts each run of this channel. If `is_called` is set, the touch controller starts the runs instead.
  // `done` is called when a run has ended.
  bool start(const ChipChannel& settings, scm_handler done = nullptr, bool is_called = false);
  bool enable(bool on) { return _ksq_scm_enable_channel(&sequencer, number_, on) == KSQ_ST_OK; }
  // Must be called after each call of `done` if the touch controller starts the runs. If a result still waits, `done` is
  // called again immediately.
  void arm() { ignore(_ksq_scm_arm_interrupt(&sequencer, number_, KSQ_SCM_THRESHOLD)); }

  void run(u32 words);  // discards earlier results
  // Waits until the run has ended; `done` must signal `ended`. Returns false if it takes too long.
  bool await_result(_ksq_semaphore& ended);
  u32 result_count();
  // Returns the oldest result. Once it is consumed, the next run of the channel may overwrite it.
  std::span<const u32> next_result();
  void consume_result();
  std::span<const u32> pop_result();  // returns the oldest result and consumes it

 protected:
  const std::span<u32> sent_;

 private:
  bool attach_buffers(u32 words);

  const u32 number_;
  const std::span<u32> received_;
  bool has_handler_ = false;
};

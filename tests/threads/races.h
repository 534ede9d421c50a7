// Operations that an interrupt, or an error that the bus reports late, strikes on every one of their instructions.
#pragma once
#include "common/types.h"

enum class Race : u32 {
  take_semaphore,
  take_semaphore_in_time,
  take_one_of_several_semaphores,
  wait_for_event,
  remove_from_queue,
  add_to_full_queue,
  signal_event_sources,
  hold_lock_that_a_higher_thread_wants,
  lend_priority_to_two_owners,
  forbid_preemption,
  pause,
  end_and_join,
  time_out_of_semaphore,  // the interrupt signals it at about the end of the time
  time_out_of_queue,      // the same with an entry
  time_out_while_others_run,
  yield_to_equal,
  mask_interrupts,
  become_less_urgent,      // by the interrupt's handler
  have_another_suspended,  // likewise
};

constexpr u32 kTimeOut = 20;  // microseconds

// What the image tells.
enum RaceWord : u32 {
  kBegin = 0x8000,  // a round begins: the interrupt comes some time after this
  kServe = 0x8008,  // its handler runs
  kEnd = 0x8010,    // the value is 0 if all was well
};
constexpr u32 kLine = 0x1'0005;

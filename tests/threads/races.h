// Operations that are interrupted at each of their instructions, by an interrupt or by a late bus error.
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
  time_out_of_semaphore,  // the interrupt signals the semaphore just when the time limit ends
  time_out_of_queue,      // the interrupt adds a queue entry just when the time limit ends
  time_out_while_others_run,
  yield_to_equal,
  mask_interrupts,
  become_less_urgent,      // the interrupt handler lowers the thread's priority
  have_another_suspended,  // the interrupt handler suspends another thread
};

constexpr u32 kTimeOut = 20;  // microseconds

// Reports of the image to the probe.
enum RaceWord : u32 {
  kBegin = 0x8000,  // a round begins; the interrupt follows some time later
  kServe = 0x8008,  // the interrupt handler runs
  kEnd = 0x8010,    // the round has ended; value 0: as expected, 1: with a fault
};
constexpr u32 kLine = 0x1'0005;

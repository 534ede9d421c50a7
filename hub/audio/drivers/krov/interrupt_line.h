// An interrupt line that several blocks share. The line is enabled while it has users. Interrupts are handled on a run
// loop, and the line stays masked until that is done.
#pragma once
#include "hub/audio/drivers/use_count.h"
#include "hub/framework/run_loops/run_loop.h"

class InterruptLine {
 public:
  constexpr InterruptLine(const u32& line, void (&serve)()) : line_(line), serve_(serve) {}

  void start(RunLoop& run_loop);
  IoStatus enable(bool on);  // counts the users; the last one disables the interrupt

 private:
  static void handle_interrupt(void* line);
  void run_handler();

  const u32& line_;
  void (&serve_)();
  UserCount users_;
  RunLoopEventSource interrupt_event_{};
};

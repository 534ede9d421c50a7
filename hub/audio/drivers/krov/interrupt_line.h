// An interrupt line that several blocks share. It is enabled while it has users, and handled on a run loop; until that
// is done, the line stays masked.
#pragma once
#include "hub/audio/drivers/use_count.h"
#include "hub/framework/run_loops/run_loop.h"

class InterruptLine {
 public:
  constexpr InterruptLine(const u32& line, void (&serve)()) : line_(line), serve_(serve) {}

  void start(RunLoop& run_loop);
  IoStatus enable(bool on);  // users are counted

 private:
  static void strike(void* line);
  void serve();

  const u32& line_;
  void (&serve_)();
  UseCount users_;
  RunLoopEventSource has_struck_{};
};

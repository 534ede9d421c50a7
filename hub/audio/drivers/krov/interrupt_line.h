// An interrupt line that several blocks share. It is open while one of them needs it, and served on a run loop; until
// that is done it stays silent.
#pragma once
#include "hub/audio/drivers/use_count.h"
#include "hub/framework/run_loops/run_loop.h"

class InterruptLine {
 public:
  constexpr InterruptLine(const u32& line, void (&serve)()) : line_(line), serve_(serve) {}

  void start(RunLoop& run_loop);
  IoStatus enable(bool on);  // counted

 private:
  static void strike(void* line);
  void serve();

  const u32& line_;
  void (&serve_)();
  UseCount users_;
  RunLoopEventSource has_struck_{};
};

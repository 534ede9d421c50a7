// Runs on a bare processor without any devices; the test can only read the image's memory.
#include "kernel/core/context.h"
#include "kernel/core/wait.h"
#include "tests/boot/highest_level.h"

extern "C" {
volatile Outcome outcome;
}

int main() {
  outcome.exception_level = KSQ_READ_REGISTER(CurrentEL) >> 2;
  outcome.interrupt_masks = KSQ_READ_REGISTER(daif);
  outcome.reached_main = kReachedMain;
  _ksq_arch_dead_loop();
}

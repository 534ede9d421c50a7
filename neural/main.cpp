#include "neural/engine/control/controller.h"

// The controller lives until the image stops; the task that makes it does not.
static void target_task() {
  static CQTXController controller(*CPlatformEnvironment::instance);
  CTaskPool::instance->Terminate(nullptr);
}

static int go_application() {
  constexpr u64 kPriority = 64, kStackSize = 1024;
  return CTaskPool::instance->Spawn("MAIN", kPriority, kStackSize, target_task, nullptr, true) ? 0 : -1;
}

int main() {
  static CPlatformEnvironment environment;
  ZQM_ASSERT(go_application() == 0);
  environment.Idle();
}

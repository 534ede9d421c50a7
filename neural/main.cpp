#include "neural/engine/control/controller.h"

static long to_long(u64 size) { return static_cast<long>(size); }  // matches %ld

// The first task. It ends after it has created the controller, which exists until the image stops.
static void target_task() {
  static CQtxControllerY59 controller(*CPlatformEnvironment::instance);
  using Environment = CPlatformEnvironment;
  CLogger::Print("Initial Heap: Total size: %ld bytes used: %ld bytes\n",
                 to_long(Environment::InitialHeapSize()), to_long(Environment::InitialHeapUsed()));
  CLogger::Print("Current Extra Heap: Total size: %ld bytes used: %ld bytes\n",
                 to_long(Environment::CurrExtraHeapSize()), to_long(Environment::CurrExtraHeapUsed()));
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

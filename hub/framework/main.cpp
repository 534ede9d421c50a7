#include "hub/framework/startup.h"
#include "kernel/threads/thread.h"

int main() {
  HMX_platform_start();
  ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED));
  return 0;
}

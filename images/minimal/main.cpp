// The smallest image: the kernel, and the services that every image offers to its host.
#include "kernel/core/interrupts.h"
#include "kernel/host/kdebug.h"
#include "kernel/host/management.h"
#include "kernel/host/syslog.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"

int main() {
  if (KSQ_dev_platform.start() != KSQ_ST_OK) return 1;
  KSQ_kdebug_init();
  KSQ_enable_all_interrupts();

  // The start-up context becomes this workloop's thread.
  static KSQ_workloop main;
  if (KSQ_workloop_create(&main, "main", nullptr, 0, 15) != KSQ_ST_OK) return 1;
  if (KSQ_power_enable() != KSQ_ST_OK) return 1;
  KSQ_mgmt_wait_for_services();  // before that, the host does not read the log
  ignore(KSQ_syslog(5, __FILE__, __LINE__, "ready"));
  _ksq_workloop_run(&main, false);
  return 0;
}

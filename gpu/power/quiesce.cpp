#include "gpu/data_masters/data_master.h"
#include "gpu/memory/translation.h"
#include "gpu/power/power.h"
#include "gpu/reports/usage.h"
#include "gpu/work/idle.h"

void kpqWorkQuiesce() {
  for (const u32 d : {kVertex, kPixel, kCompute}) begin_idle(d);
  publish_usage();
  for (const u32 d : {kVertex, kPixel, kCompute}) end_work(d);
  const LockGuard lock(kpqWorkStateLock);
  kpqHALMaintenance();
}

#include "kit/services/dt_service.h"

#include "kit/log.h"
#include "kit/work/shared_workloops.h"

bool ZLKDTService::start(ZLKService* provider) {
  if (getPropertyByName("create-workloop").get() == ZLKTrue()) {
    setWorkloop(ZLKWorkloop::create(class_name()));
  } else if (const auto label = _ZLKDynamicCast<ZLKString>(getPropertyByName("use-workloop-thread"))) {
    if (auto workloop = find_shared_workloop(*label))
      setWorkloop(workloop);
    else
      zlk_log(kLogErrors, "[%s::%u] Shared workloop unavailable: %s", class_name(), getInstanceNumber(),
              label->getCStringNoCopy());
  }
  if (!ZLKService::start(provider) || !handleStart(provider)) return false;
  if (registers_on_start_) registerService();
  return true;
}

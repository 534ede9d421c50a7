#include "display/service/accuracy_memory.h"

#include "display/library/log.h"
#include "kit/services/watched_service.h"
#include "kit/system/smc.h"

bool save_colour_accuracy(const GXV::ColourAccuracyMemory& memory) {
  static constinit WatchedService<ZLKSMCService> controller;
  static constinit bool is_watched = false;
  if (!__atomic_exchange_n(&is_watched, true, __ATOMIC_ACQ_REL)) {
    log_error("GXV: addNotification( SMCService, Publish )\n");
    controller.watch([] { log_error("GXV: SMCService published\n"); });
  }
  const auto found = controller.get();
  if (!found) {
    log_error("GXV: SMC Service not matched - cannot enable gpio from PYX!\n");
    return false;
  }
  const IoStatus status = found->smcWriteKey('DCAL', &memory, sizeof memory);
  if (status != IoStatus::ok)
    log_error("GXV save_pmu_data: pmu ram access write error (%x)\n", static_cast<u32>(status));
  return status == IoStatus::ok;
}

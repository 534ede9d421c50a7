#include "display/pipeline/panel/accuracy_memory.h"

#include "display/library/log.h"
#include "kit/services/watched_service.h"
#include "kit/system/smc.h"

IoStatus save_colour_accuracy_record(const GXV::ColourAccuracyRecord& memory) {
  static constinit WatchedService<ZLKSMCService> controller;
  static constinit bool is_watched = false;
  if (!__atomic_exchange_n(&is_watched, true, __ATOMIC_ACQ_REL)) {
    log_error("GXV: addNotification( SMCService, Publish )\n");
    controller.watch([] { log_error("GXV: SMCService published\n"); });
  }
  const auto found = controller.get();
  if (!found) {
    log_error("GXV: SMC Service not matched - cannot enable gpio from PYX!\n");
    return IoStatus::not_ready;
  }
  return found->smcWriteKey('DCAL', &memory, sizeof memory);
}

#include "display/pipeline/panel/accuracy_memory.h"

#include "display/library/log.h"
#include "kit/services/watched_service.h"
#include "kit/system/smc.h"

namespace {
constinit WatchedService<ZLKSMCService> management_controller;
}

void register_management_controller_callback() {
  log_error("GXV: addNotification( SMCService, Publish )\n");
  management_controller.watch([] { log_error("GXV: SMCService published\n"); });
}

IoStatus save_colour_accuracy_record(const GXV::ColourAccuracyRecord& memory) {
  const auto found = management_controller.get();
  if (!found) {
    log_error("GXV: SMC Service not matched - cannot enable gpio from PYX!\n");
    return IoStatus::not_ready;
  }
  return found->smcWriteKey('DCAL', &memory, sizeof memory);
}

#include "display/service/power_manager.h"

#include "display/link/power.h"

namespace GXV {

PYXPowerManager& PYXPowerManager::instance() {
  static PYXPowerManager manager;
  return manager;
}

void PYXPowerManager::quiesce(bool full) {
  link_close_streams();
  link_set_power_gate(false);
  if (full) link_unregister_power_callbacks();
}

}  // namespace GXV

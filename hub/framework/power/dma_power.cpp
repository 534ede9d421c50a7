// Switches the power of the DMA shim, which is on while it has users.
#include <utility>

#include "hub/framework/devices.h"
#include "hub/framework/power/power_state_manager.h"
#include "kernel/assert.h"
#include "kernel/devices/KSQ_device_methods.h"

namespace {
constexpr u32 kFabricPowerDomainNumber = 63, kShimPowerDomainNumber = 77;  // numbers in the power manager

IoStatus HMX_dma_power(bool on) {
  static bool was_on = false;
  if (on) {
    KSQ_require(_ksq_pmgr_set_target_state(kFabricPowerDomainNumber, KSQ_DEVICE_ON));
    KSQ_require(_ksq_pmgr_set_target_state(kShimPowerDomainNumber, KSQ_DEVICE_ON));
    KSQ_require(_ksq_dev_control(&dma_shim, std::exchange(was_on, true) ? KSQ_DEV_WAKE : KSQ_DEV_INIT));
  } else {
    KSQ_require(_ksq_dev_control(&dma_shim, KSQ_DEV_IDLE));
    KSQ_require(_ksq_pmgr_set_target_state(kShimPowerDomainNumber, KSQ_DEVICE_OFF));
    KSQ_require(_ksq_pmgr_set_target_state(kFabricPowerDomainNumber, KSQ_DEVICE_OFF));
  }
  return IoStatus::ok;
}
}  // namespace

constinit PowerStateManager dma_power(HMX_dma_power);

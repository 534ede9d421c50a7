#include "display/nub/dsi_root_nub.h"

#include "display/expert/platform_expert.h"
#include "display/platform/devices.h"
#include "kit/services/driver.h"

using RootNub = VelkoPYXSynopsysMIPIDSIRootNub;

KSQ_dev_handle& RootNub::getHostDevice() const { return dsi_host_window; }
KSQ_dev_handle& RootNub::getWrapperDevice() const { return dsi_phy_window; }
KSQ_dev_handle& RootNub::getSWMPRDevice() const { return dsi_queue_window; }
u32 RootNub::getInterruptLine() const { return dsi_host_line; }
u32 RootNub::getSWMPRInterruptLine() const { return dsi_queue_line; }

bool RootNub::start(ZLKService* provider) {
  const auto* const expert = _ZLKDynamicCast<PYXExpert>(provider);
  if (!expert || expert->role().location_and_link != 0) return false;
  // The physical address, which the mapping below replaces with a virtual one.
  host_address_ = static_cast<u32>(dsi_host_window.base);
  wrapper_address_ = static_cast<u32>(dsi_phy_window.base);
  u32 device = 0;
  for (KSQ_dev_handle* const window : {&dsi_host_window, &dsi_phy_window, &dsi_queue_window}) {
    if (KSQ_dev_map_registers(window) != KSQ_ST_OK) return false;
    setDevHandle(window, device);
    setRange(0, window->size, device++);
  }
  return PYXAVRootNub::start(provider);
}

namespace {
constinit RootNub nub;
constexpr Property kRootNubProperties[] = {{"power-gates", NumberAsData(0x7Cu)},
                                           {"device-reset-id", NumberAsData(5u)}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord dsi_root_nub_driver = make_static_driver(nub, ServiceId::mipi_root_nub, "pyxav-mipi-root-nub",
                                                         ServiceId::platform_expert, kRootNubProperties);

// Settings of the display's own controller. Boot arguments set them, and the host can read them. The host can't change
// those settings of which the controller would have to be notified.
#pragma once
#include "display/registry/runtime_properties.h"

namespace GXV {

class ControllerSwitches final : PropertyOwner {
 public:
  explicit ControllerSwitches(PropMgr& properties);
  void did_boot();

 private:
  GXVStatus property_changed(RuntimeProperty, bool) override { return GXV_UNSUPPORTED; }

  std::array<PropertyValue, 15> values_{};
};

}  // namespace GXV

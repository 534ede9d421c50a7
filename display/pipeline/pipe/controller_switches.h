// Switches that the host knows of the display's controller. Boot arguments set them; this controller follows no change of
// those that it would have to be told.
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

// Settings of the display's controller that the host can read. They are set by boot arguments. Changes of which the
// controller must be notified are not supported here.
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

// Settings of the display's own controller. Boot arguments set them, and the host can read them. The host can only
// change the settings whose changes need not be reported to the controller.
#pragma once
#include "display/registry/runtime_properties.h"

namespace GXV {

class ControllerProperties final : PropertyOwner {
 public:
  explicit ControllerProperties(PropMgr& properties);
  void did_boot();

 private:
  GXVStatus on_property_changed(RuntimeProperty, bool) override { return GXV_UNSUPPORTED; }

  std::array<PropertyValue, 15> values_{};
};

}  // namespace GXV

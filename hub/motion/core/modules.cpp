#include "hub/motion/core/modules.h"

OPTIONAL_SLOTS(motion_modules, ALL_MOTION_MODULES)

namespace {
#define MODULE_SLOT(slot) &motion_modules::slot,
constexpr QVRMotionModule* const* kModuleSlots[] = {ALL_MOTION_MODULES(MODULE_SLOT)};
#undef MODULE_SLOT

template <typename Action>
void for_each_module(Action action) {
  for (QVRMotionModule* const* const slot : kModuleSlots)
    if (slot) action(**slot);
}
}  // namespace

void start_motion_modules(RunLoop& motion, QVRHMXService& service) {
  for_each_module([&](QVRMotionModule& module) { module.onSystemReady(motion, service); });
}

void configure_motion_modules(const MotionCommand& command) {
  for_each_module([&](QVRMotionModule& module) { module.onCommand(command); });
}

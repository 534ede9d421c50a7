#include "hub/motion/core/modules.h"

#define MAY_BE_MISSING(place) extern QVRMotionModule* const motion_module_##place [[gnu::weak]];
ALL_MOTION_MODULES(MAY_BE_MISSING)
#undef MAY_BE_MISSING

namespace {
#define PLACE(place) &motion_module_##place,
constexpr QVRMotionModule* const* kPlaces[] = {ALL_MOTION_MODULES(PLACE)};
#undef PLACE

template <typename Action>
void for_each_module(Action action) {
  for (QVRMotionModule* const* const place : kPlaces)
    if (place) action(**place);
}
}  // namespace

void start_motion_modules(RunLoop& motion, QVRHMXService& service) {
  for_each_module([&](QVRMotionModule& module) { module.onSystemReady(motion, service); });
}

void show_motion_modules(const MotionCommand& command) {
  for_each_module([&](QVRMotionModule& module) { module.onCommand(command); });
}

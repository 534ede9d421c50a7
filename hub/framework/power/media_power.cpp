#include "hub/framework/power/media_power.h"

namespace {
IoStatus HMX_media_force_sleep(bool on, const PowerStateArbiter::Listener& listener) {
  static PowerDomain::Completion completion;
  PowerDomain& media = power_domains[0];
  if (!on) {
    media.release();
    return IoStatus::ok;
  }
  completion.function = listener.function ? listener.function : [](void*) {};
  completion.argument = listener.context;
  media.enable_and_call(&completion);
  return IoStatus::ok;
}
}  // namespace

constinit PowerStateArbiter media_power_arbiter(HMX_media_force_sleep);

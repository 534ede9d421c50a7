#include "sense/variants/first_generation/orvane_aux/orvane_aux.h"

#include <utility>

#include "kernel/time/timesync.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/hid_device.h"

namespace {
bool clocks_are_apart() {
  constexpr u32 kInStep = 77;
  u32 are_in_step = 1;
  ignore(KSQ_dev_timesync_0.control(kInStep, 0, &are_in_step));
  return !are_in_step;
}

void kelsund_client_restart() {
  static bool has_told;
  if (!std::exchange(has_told, true)) comm_iface_notify_state(kKelsund, 0);
}
}  // namespace

constinit AuxiliaryFrontEnd orvane_aux(sequencer, always_on_pins,
                                       {kelsund_record_client, kelsund_client_restart, clocks_are_apart});

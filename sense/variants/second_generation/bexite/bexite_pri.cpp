#include "sense/variants/second_generation/bexite/bexite_pri.h"

#include "kernel/crash.h"
#include "kernel/threads/thread.h"
#include "sense/optical/front_end.h"
#include "sense/platform/devices.h"
#include "sense/platform/startup.h"
#include "sense/platform/watchdog.h"
#include "sense/variants/second_generation/bexite/supply.h"

constinit BexiteFrontEnd bexite_pri(sequencer);

namespace {
void bexite_pri_thread_main(void*) {
  for (;;) bexite_pri.handle_next_event();
}

void bexite_pri_wdg_expired(u32) { bexite_pri.on_watchdog_timeout(); }

bool start() {
  constexpr wdg_config kWatchdog{
      .limit = 20, .expired = bexite_pri_wdg_expired, .name = {'b', 'e', 'x', 'i', '_', 'p', 'r', 'i'}};
  // If only this image has restarted, the chip is still measuring. It stays in reset until the host starts the device.
  ignore(bexite_pri_reset_line_set(0, 0));
  ignore(bexite_pri_line45_set(0));
  ignore(bexite_pri_line103_set(0));
  ignore(bexite_pri_kick(kRestoresSupply));
  if (!sequencer.table || !bexite_pri.start(wdg_register(&kWatchdog)) ||
      !KSQ_thread_create("bc_optical", bexite_pri_thread_main, nullptr, nullptr, 4096, 5))
    KSQ_abort("[optical]: bexite_pri initialization failure");
  return true;
}
}  // namespace

REGISTER_START(front_end, start);

CommStatus bexite_pri_apply() { return bexite_pri.apply_settings(); }
CommStatus bexite_pri_reg_read(u16* out, u32 address, u32 count) {
  return bexite_pri.read_registers(address, {out, count});
}

// Implements the interface in sense/optical/front_end.h.

void front_end_switch_on() {
  ignore(bexite_pri_reset_line_set(1, 1));
  bexite_pri.switch_on();
}
void front_end_wake() { bexite_pri.wake(); }
FrontEndState front_end_state() {
  if (!bexite_pri.is_started())
    return bexite_pri.is_unresponsive() ? FrontEndState::unresponsive : FrontEndState::off;
  return bexite_pri.state() == BexiteFrontEnd::kIdle ? FrontEndState::idle : FrontEndState::busy;
}
bool front_end_accepts_mode(u32 mode) {
  return bexite_pri.is_started() || (!mode && bexite_pri.is_unresponsive());
}
bool front_end_is_in_direct_mode() { return bexite_pri.is_direct; }

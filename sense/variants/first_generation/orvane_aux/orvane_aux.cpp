#include "sense/variants/first_generation/orvane_aux/orvane_aux.h"

#include <utility>

#include "kernel/time/timesync.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/hid_device.h"

namespace {
bool is_time_sync_lost() {
  constexpr u32 kQuerySync = 77;
  u32 is_synchronized = 1;
  ignore(KSQ_dev_timesync_0.control(kQuerySync, 0, &is_synchronized));
  return !is_synchronized;
}

void kelsund_client_restart() {
  static bool has_notified;
  if (!std::exchange(has_notified, true)) comm_iface_notify_state(kKelsund, 0);
}
}  // namespace

constinit AuxiliaryFrontEnd orvane_aux(sequencer, always_on_pins,
                                       {kelsund_record_client, kelsund_client_restart, is_time_sync_lost});

CommStatus orvane_aux_request(u32 kind) {
  constexpr AuxRunMode kModes[] = {kAuxStopped, kAuxStreaming, kAuxSingleMeasurement};
  return kind < std::size(kModes) ? orvane_aux.request(kModes[kind]) : CommStatus::failed;
}
CommStatus orvane_aux_mode_set(u32 mode, u32 value) { return orvane_aux.mode_set(mode, value); }
CommStatus orvane_aux_flush() { return orvane_aux.flush(); }

CommStatus orvane_aux_block_write(u32 page, u32 address, const u16* values, u32 count) {
  return orvane_aux.write_registers(page, address, {values, count});
}
CommStatus orvane_aux_reg_read(u32 page, u16* out, u32 address, u32 count) {
  return orvane_aux.read_registers(page, address, {out, count});
}
CommStatus orvane_aux_coeff_upload() { return orvane_aux.upload_coefficients(); }
CommStatus orvane_aux_power_set(u32 on) { return orvane_aux.set_power(on); }

#include "sense/accelerometer/reports.h"

#include "kernel/time/timer.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/timebase.h"

u8 accel_reports_enabled_clients, accel_reports_requests;

void accel_send_client_report(u32 id, u32 clients) {
  static u16 numbers[2];
  constexpr u32 kEnabledClients = 0x45;
  const bool is_first = id == kEnabledClients;
  if (!(is_first ? accel_reports_enabled_clients : accel_reports_requests)) return;
  const struct [[gnu::packed]] {
    u8 report;
    u16 number;
    u64 time;
    u32 clients;
  } report{static_cast<u8>(id), numbers[!is_first]++, current_sensing_time(), clients};
  static_assert(sizeof report == 15);
  comm_iface_send(kTelurix, &report, sizeof report, kSendImmediately);
}

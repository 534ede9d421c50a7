#include "sense/optical/reports.h"

#include <algorithm>

#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/timebase.h"

OpticalReportStatistics optical_reports;

namespace {
void count_report(bool is_sent) {
  auto& result = is_sent ? optical_reports.sent : optical_reports.failed;
  result.last = current_sensing_time();
  result.count = saturating_add(result.count, 1);
}
}  // namespace

void optical_iface_send(const void* report, u32 length) {
  count_report(comm_iface_send(kOptical, report, length, kSendImmediately) == 0);
}
void optical_iface_send_wake(const void* report, u32 length) {
  count_report(comm_iface_send(kOptical, report, length, kSendAndWakeHost) == 0);
}
void optical_send_state_report(StateReport& state, const void* report, u32 length) {
  count_report(state.send(report, length, kSendAndWakeHost));
}

void optical_report_send(const void* report, u32 length) {
  constexpr u8 kWaking[] = {0x47, 0x48, 0x49, 0x60, 0x61, 0x99, 0x9A};
  const u8 number = *static_cast<const u8*>(report);
  if (std::ranges::find(kWaking, number) == std::end(kWaking))
    optical_iface_send(report, length);
  else
    optical_iface_send_wake(report, length);
}

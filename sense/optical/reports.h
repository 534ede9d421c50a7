// Sends the optical device's reports to the host.
#pragma once
#include "common/saturating.h"
#include "sense/platform/interfaces/state_report.h"

struct [[gnu::packed]] OpticalReportStatistics {
  struct [[gnu::packed]] {
    u64 last;  // time of the last report, see current_sensing_time()
    u32 count;
  } sent, failed;
};
static_assert(sizeof(OpticalReportStatistics) == 24);
extern OpticalReportStatistics optical_reports;  // statistics for the host

void optical_iface_send(const void* report, u32 length);
void optical_iface_send_wake(const void* report, u32 length);
// Sends a report that the host must receive, and wakes the host. If there is no room for the report, `state` stores it
// until it can be sent.
void optical_send_state_report(StateReport& state, const void* report, u32 length);
void optical_report_send(const void* report, u32 length);  // selects the urgency by the report's number

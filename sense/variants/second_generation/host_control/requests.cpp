// The host's requests that only the second generation answers, or answers differently from the first.
#include <atomic>

#include "sense/accelerometer/reports.h"
#include "sense/platform/devices.h"
#include "sense/platform/host_control.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/host_transfer.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/links/mbox_tl.h"
#include "sense/platform/votes.h"
#include "sense/platform/watchdog.h"
#include "sense/variants/second_generation/host_control/dma_power.h"

namespace {
// Enabling this power domain notifies the host of new data. In the mode kWakeByNotification, the host gets separate
// notices instead, and this processor does not enable the domain.
PowerDomain& host_notification_domain() { return power_domains[kFirstDomain]; }
constexpr bool kWithoutDelay = true;
std::atomic<bool> is_released_once;

struct [[gnu::packed]] LinkStatus {
  u8 wake_mode, is_dram_awake;
  DmaPowerStatistics power;
};
LinkStatus link_status() { return {comm_wake_mode, is_dram_awake(), dma_power_statistics}; }

IoStatus set_wake_mode(const u8& mode) {
  if (mode > kWakeByNotification) return IoStatus::error;
  const u8 before = comm_wake_mode;
  comm_wake_mode = mode;
  if (before == kWakeByReport && mode == kWakeByNotification)
    host_notification_domain().release(kWithoutDelay);
  if (before == kWakeByNotification && mode == kWakeByReport) is_released_once = true;
  gp_dma_power_mode_changed(mode);
  return IoStatus::ok;
}

alignas(u32) u8 bulk_space[40960];

constexpr HidRequest kRequestTable[] = {
    {0x68, without_request_data(reads(wdg_statistics)), clears_if_confirmed<[] { wdg_statistics = {}; }>()},
    {0x69, without_request_data(reads<link_status>()), clears_if_confirmed<[] {}>()},
    {0x6F, reads(mbox_tl_is_strict), writes(mbox_tl_is_strict, 1), nullptr, kRequestLengthForRefusedSet},
    {0x95, {}, writes<[](const HostTransfer&) { return IoStatus::not_permitted; }>()},
    {0xA1, reads<refuse_to_read>(), writes<clear_statistics>()},
    {0xC0, reads<reported_activity_levels>(), writes<override_activity_levels>()},
    {0xC1, reads(comm_wake_mode), writes<set_wake_mode>(), nullptr, kRequestLengthForSetOfWrongLength},
};
}  // namespace

constinit PacketRing tl_scm_bulk_ring(bulk_space, kBulkSendThreshold);
constinit const u32 kManagementCountersIndex = 7;
constinit const HidRequests kCommRequests{kRequestTable, &kSharedCommRequests};

void on_data_sent_to_host() {
  if (is_released_once.exchange(false) || comm_wake_mode == kWakeByNotification)
    host_notification_domain().release(kWithoutDelay);
  else
    host_notification_domain().enable(kWithoutDelay);
}

// In the list of statistics, the accelerometer's counters take the place of the watchdogs' expiries, which the host
// reads with report 0x68 instead. There is no room for the accelerometer's last counters, from `max_gaps` on.
void accel_register_statistics() {
  comm_counters_set_region(kMotionCounters, &accel_svc_stats, offsetof(accel_svc_statistics, max_gaps));
}

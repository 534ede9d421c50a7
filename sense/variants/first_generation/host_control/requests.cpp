#include "sense/accelerometer/reports.h"
#include "sense/platform/host_control.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/host_transfer.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/service_device/relayed_operations.h"
#include "sense/platform/votes.h"

namespace {
struct LinkStatus {
  u8 wake_mode, is_dram_awake, zeros[36];
};
LinkStatus link_status() { return {comm_wake_mode, is_dram_awake(), {}}; }

// In the first generation, starting an interface succeeds even if there is nothing to start; the second generation
// refuses it.
IoStatus trigger(const u8& interface) {
  const IoStatus status = start_device(interface);
  return comm_iface_known(interface) ? IoStatus::ok : status;
}

// The first generation reports each failed read as a general error, whereas the second generation also reports wrong
// selectors.
IoStatus get_value(Writer& answer) {
  return get_chosen_device_value(answer) == IoStatus::ok ? IoStatus::ok : IoStatus::error;
}

constexpr HidRequest kRequestTable[] = {
    {0x69, without_request_data(reads<link_status>()), clears_if_confirmed<[] {}>()},
    {0x95, {}, writes<transfer_from_host>()},
    {0xB1, without_request_data(reads<get_value>()), writes(chosen_value)},
    {0xB4, {}, writes<trigger>()},
    {0xC1, reads(comm_wake_mode), writes(comm_wake_mode, 2), nullptr, kRequestLengthForSetOfWrongLength},
};
}  // namespace

constinit const u32 kManagementCountersIndex = 6;
constinit const HidRequests kCommRequests{kRequestTable, &kSharedCommRequests};

void on_data_sent_to_host() {}
void accel_register_statistics() { comm_add_counter_block(0x68, accel_svc_stats); }

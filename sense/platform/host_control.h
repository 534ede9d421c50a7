// Functions for the host that each chip generation implements in its own way: access to the host's memory, and the
// requests to the service device (sense/platform/service_device), by which the host controls the firmware itself.
#pragma once
#include "sense/platform/dock/packet_ring.h"
#include "sense/platform/interfaces/hid_requests.h"

extern const u32 kFirstDmaChannel;  // used by the dock channel; other transfers use the next DMA channel

// Prepares access to the host's memory after the host has announced the ring for the firmware's packets. Returns false
// if that fails.
bool prepare_host_memory();
bool dram_is_reachable();  // returns whether the host's memory is accessible now
// Requests access to the host's memory for a DramClient, or releases it if `on` is 0.
void dram_vote(u32 client, u32 on);
// Releases the access regardless of votes. If only the image has restarted, its previous run may not have released it.
void end_dram_access();

// Index of the management counters in the list of the service device's statistics. It depends on the chip generation;
// see CommCounters.
extern const u32 kManagementCountersIndex;

extern PacketRing tl_scm_bulk_ring;        // reports that wait for the next urgent message
constexpr u32 kBulkSendThreshold = 24576;  // tl_scm_bulk_ring is also sent when it contains this many bytes

void on_data_sent_to_host();  // called by the sending thread after it has sent data to the host

// The requests to the service device. kCommRequests contains those of this chip generation, followed by
// kSharedCommRequests, which all generations have in common.
extern const HidRequests kCommRequests, kSharedCommRequests;

// Functions that answer requests to the service device. Only the lengths of the answers depend on the chip generation,
// so each generation has its own table rows for these requests.
struct ClearStatisticsRequest {
  u8 interface, confirmation;
};
IoStatus clear_statistics(const ClearStatisticsRequest& request);
IoStatus refuse_to_read(Writer& answer);

struct ReportedActivityLevels {
  u8 highest, second_highest;
};
struct ActivityLevelOverride {
  u8 is_on;
  ReportedActivityLevels levels;
};
ReportedActivityLevels reported_activity_levels();
IoStatus override_activity_levels(const ActivityLevelOverride& request);

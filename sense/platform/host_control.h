// What the generations do differently on behalf of the host: how its memory comes within reach, and what it may ask of the
// firmware's own device.
#pragma once
#include "sense/platform/dock/packet_ring.h"
#include "sense/platform/interfaces/hid_requests.h"

extern const u32 kFirstDmaChannel;  // the dock channel's; other transfers have the next one

bool dram_begin();                   // the host has said where its ring is; false: it can't be reached
bool dram_is_reachable();            // now
void dram_vote(u32 client, u32 on);  // DramClient

extern const u32 kManagementCountersPlace;  // among the statistics of the firmware's own device

extern PacketRing tl_scm_bulk;         // reports that can wait for others
constexpr u32 kWorthAJourney = 24576;  // bytes of them

void host_was_sent_to();  // on the thread that sends

extern const HidRequests kCommRequests, kSharedCommRequests;  // its own ones come first

// Requests of the firmware's own device whose answers differ in length between the generations
struct StatisticsClearing {
  u8 interface, confirmation;
};
IoStatus clear_statistics(const StatisticsClearing& wanted);
IoStatus refuse_to_read(Writer& answer);

struct ReportedLevels {
  u8 highest, second_highest;
};
struct LevelOverride {
  u8 is_on;
  ReportedLevels levels;
};
ReportedLevels reported_levels();
IoStatus override_levels(const LevelOverride& wanted);

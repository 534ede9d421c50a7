#include "sense/platform/service_device/comm_device.h"

#include <algorithm>

#include "kernel/crash.h"
#include "sense/platform/dock/host_ring.h"
#include "sense/platform/dock/tl_scm.h"
#include "sense/platform/host_control.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/links/mbox_tl.h"
#include "sense/platform/links/smc.h"
#include "sense/platform/service_device/relayed_operations.h"
#include "sense/platform/votes.h"

bool (*crash_other_coprocessor)(u8 kind);

namespace {
struct [[gnu::packed]] HostRingRequest {
  u16 zero;
  u64 base;
  u32 size;
};
IoStatus set_host_ring(const HostRingRequest& ring) {
  if (ring.zero) return IoStatus::bad_argument;
  constexpr u32 kSmallest = 16;  // the indices and a few words
  if (ring.size < kSmallest) return IoStatus::error;
  tl_scm_host_ring_configure(ring.base, ring.size);
  return prepare_host_memory() ? IoStatus::ok : IoStatus::error;
}
IoStatus get_host_ring(Writer& answer) {
  const auto [base, size, threshold] = tl_scm_host_ring_location();
  answer.write(base);
  answer.write(size);
  answer.write(threshold);
  return IoStatus::ok;
}

IoStatus force_use_of_dock_fifo(const u8& on) {
  _comm_dock_ch_override = on;
  return IoStatus::ok;
}
IoStatus enable_notifications(const u8& on) {
  tl_scm_enable_notifications(on);
  return IoStatus::ok;
}

struct [[gnu::packed]] StatisticsSelection {
  u8 interface = kCommInterfaceCount;  // kCommInterfaceCount: the host has not chosen one yet
  u32 offset = 0;
} statistics_selection;
IoStatus select_statistics(const StatisticsSelection& selection) {
  if (!comm_iface_known(selection.interface)) return IoStatus::bad_argument;
  statistics_selection = selection;
  return IoStatus::ok;
}
void update_device_statistics(u8 interface, bool clears) {
  const hid_device* const device = comm_iface_device(interface);
  if (device && device->count) device->count(clears);
}
IoStatus read_statistics(Writer& answer) {
  constexpr u32 kMax = 512;
  if (!comm_iface_known(statistics_selection.interface)) return IoStatus::not_permitted;
  update_device_statistics(statistics_selection.interface, false);
  answer.write(statistics_selection);
  answer.skip(comm_stats_read(statistics_selection.interface, statistics_selection.offset,
                              answer.free_space().first(kMax)));
  return IoStatus::ok;
}
IoStatus read_counters(Writer& answer) {
  answer.skip(comm_counters_read(answer.free_space()));
  return IoStatus::ok;
}
IoStatus crash_other_processor(const u8& kind) {
  return crash_other_coprocessor && crash_other_coprocessor(kind) ? IoStatus::ok : IoStatus::error;
}

ActivityLevelOverride activity_level_override;
}  // namespace

IoStatus clear_statistics(const ClearStatisticsRequest& request) {
  if (request.confirmation != kClearConfirmationValue) return IoStatus::bad_argument;
  if (!comm_iface_known(request.interface)) return IoStatus::error;
  update_device_statistics(request.interface, true);
  comm_stats_clear(request.interface);
  return IoStatus::ok;
}
IoStatus refuse_to_read(Writer&) { return IoStatus::error; }

ReportedActivityLevels reported_activity_levels() {
  if (activity_level_override.is_on) return activity_level_override.levels;
  const ClientActivityLevels maxima = highest_activity_levels();
  return {static_cast<u8>(maxima.highest), static_cast<u8>(maxima.second_highest)};
}
IoStatus override_activity_levels(const ActivityLevelOverride& request) {
  if (request.is_on)
    activity_level_override = request;
  else
    activity_level_override.is_on = false;
  return IoStatus::ok;
}

namespace {
constexpr HidRequest kCommRequestTable[] = {
    {0x61, without_request_data(reads<tl_scm_get_stats>()), clears_if_confirmed<tl_scm_stats_reset>()},
    {0x65, without_request_data(reads(_mbox_tl_log)), clears_if_confirmed<mbox_tl_stats_reset>()},
    {0x66, without_request_data(reads(_mbox_ll_log)), clears_if_confirmed<mbox_ll_stats_reset>()},
    {0x67, without_request_data(reads<read_counters>()), clears_if_confirmed<comm_counters_clear>()},
    {0x6F, reads(mbox_tl_is_strict), writes(mbox_tl_is_strict, 1), nullptr, kRequestLengthForSet},
    {0x90, without_request_data(reads(_comm_dock_ch_override)), writes<force_use_of_dock_fifo>()},
    {0x91, reads<get_host_ring>(), writes<set_host_ring>()},
    {0x92, without_request_data(reads<tl_scm_notifications_are_enabled>()), writes<enable_notifications>()},
    {0x93, {}, writes<crash_other_processor>()},
    {0x94, reads<smc_report>()},
    {0xA0, reads<read_statistics>(), writes<select_statistics>(), nullptr, kRequestLengthForSetAndRefusedGet},
    {0xA1, reads<refuse_to_read>(), writes<clear_statistics>(), nullptr, kRequestLengthForSetAndRefusedGet},
    {0xB0, {}, writes<set_device_value>()},
    {0xB1, without_request_data(reads<get_chosen_device_value>()), writes(chosen_value)},
    {0xB2, {}, writes<write_device_data>()},
    {0xB3, without_request_data(reads<read_device_data>()), writes(chosen_data)},
    {0xB4, {}, writes<start_device>()},
    {0xC0, reads<reported_activity_levels>(), writes<override_activity_levels>(), nullptr,
     kRequestLengthForSet},
    kProbeRequestWithLongAnswer,
};
struct CounterBlock {
  u8 report;
  hid_blob block;
} blobs[8];
u32 blob_count;
u32 answer_counter_request(std::span<u8> bytes, u32) {
  hid_msg* const message = reinterpret_cast<hid_msg*>(bytes.data());
  const auto known = std::span(blobs).first(blob_count);
  const auto blob = std::ranges::find(known, message->report, &CounterBlock::report);
  if (blob == known.end()) return finish_answer(bytes, message->header, IoStatus::unsupported);
  hid_report_blob(message, &blob->block);
  return sizeof message->header + message->header.length;
}
constexpr hid_device kDevice{.requests = {{}, &kCommRequests, answer_counter_request}, .reports = {}};
}  // namespace

constinit const HidRequests kSharedCommRequests{kCommRequestTable, &kCommonRequests};

void comm_add_counter_block(u8 report, const hid_blob& blob) {
  if (blob_count == std::size(blobs)) KSQ_abort("no room for report %#x", report);
  blobs[blob_count++] = {report, blob};
}

void comm_hid_request_handler(hid_msg* request) { answer_hid_request(kDevice.requests, request); }
void comm_hid_request_handler_gen2(hid_msg* request) { answer_hid_request(kDevice.requests, request); }

bool start_comm_device() {
  comm_counters_set_region(kDockCounters, tl_scm_link_errors);
  return comm_iface_register(kComm, &kDevice) == 0;
}

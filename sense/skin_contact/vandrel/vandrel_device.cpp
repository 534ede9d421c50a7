// The device for slow measurements, which run continuously or in episodes, depending on the host.
#include <utility>

#include "common/numeric.h"
#include "sense/optical/algorithm.h"
#include "sense/optical/frame_lock.h"
#include "sense/optical/modes.h"
#include "sense/platform/dock/tl_scm.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"
#include "sense/skin_contact/vandrel/vandrel.h"

VandrelSettings vandrel_settings;

namespace {
u32 device_name = 0x1'0000, board_revision = ~0u;
HidPropertyStatus property_status{.missing = 3};
constexpr HidProperty kProperties[] = {
    property(0, "device-name", device_name),
    property(1, "board-rev", board_revision),
};

IoStatus set_mode(const u8& mode) {
  return comm_status_to_hid_status(optical_request_mode(kVandrelClient, mode));
}

constexpr HidByteSetting kDiagnosticSettings[] = {{&vandrel_settings.reports_samples},
                                                  {&vandrel_settings.reports_frames}};

struct AutoStartSettings {
  u8 on, delay;
};
AutoStartSettings auto_start_settings() {
  return {vandrel_settings.auto_start.on, vandrel_settings.auto_start.delay};
}
IoStatus set_auto_start_settings(const AutoStartSettings& settings) {
  if (settings.on > 1) return IoStatus::error;
  vandrel_settings.auto_start = {settings.on, settings.delay};
  vandrel_settings.auto_start_reference = 0;
  return IoStatus::ok;
}

#pragma pack(push, 1)
struct MeasurementEpisodeHistory {
  u64 last_but_one, anchor;
};
struct PreviousMeasurementEpisode {
  u8 is_anchor;
  u64 time;
};
struct MotionLimits {
  s32 still, moving;
};
struct DeviceIdentity {
  u16 zero;
  u32 device_name, board_revision;
};
#pragma pack(pop)
MeasurementEpisodeHistory history() {
  return {vandrel_settings.episodes.last_but_one, vandrel_settings.episodes.anchor};
}
IoStatus write_empty_answer(Writer&) { return IoStatus::ok; }
IoStatus add_measurement_episode(const PreviousMeasurementEpisode& episode) {
  if (episode.is_anchor > 1) return IoStatus::error;
  auto& [last, last_but_one, anchor] = vandrel_settings.episodes;
  last_but_one = std::exchange(last, u64{episode.time});
  if (episode.is_anchor) anchor = episode.time;
  return IoStatus::ok;
}
MotionLimits motion_limits() {
  const auto to_fixed_point = [](float value) { return static_cast<s32>(value * 65536); };
  return {to_fixed_point(vandrel_settings.limits.still), to_fixed_point(vandrel_settings.limits.moving)};
}
IoStatus set_motion_limits(const MotionLimits& limits) {
  const auto real = [](s32 value) { return static_cast<float>(value) / 65536; };
  vandrel_settings.limits = {real(limits.still), real(limits.moving)};
  return IoStatus::ok;
}
DeviceIdentity identity() { return {0, device_name, board_revision}; }

constexpr HidRequest kRequestTable[] = {
    {0x00, reads<vandrel_mode>(), writes<set_mode>()},
    {0x20, reads(vandrel_settings.report_tag), writes(vandrel_settings.report_tag)},
    {0x24, reads_bytes<kDiagnosticSettings>(), writes_bytes<kDiagnosticSettings>()},
    {0x90, reads<auto_start_settings>(), writes<set_auto_start_settings>()},
    {0x92, reads<history>()},
    {0x93, reads<write_empty_answer>(), writes<add_measurement_episode>()},
    {0x94, reads<motion_limits>(), writes<set_motion_limits>()},
    {0x95, reads(vandrel_settings.spacing), writes(vandrel_settings.spacing)},
    {0x96, reads(vandrel_settings.reports_motion), writes(vandrel_settings.reports_motion, 1)},
    {0xF0, reads<identity>()},
};

constexpr auto kReportDescriptor = report_descriptor(
    0x00, 0x42,
    {{0x01, 246}, {0x02, 75}, {0x43, 18}, {0x90, 533}, {0x91, 33}, {0x92, 21}, {0x93, 15}, {0x96, 19}});
static_assert(kReportDescriptor.size() == 95);

constexpr HidRequests kRequests{kRequestTable, &kCommonRequests};
constexpr hid_device kDevice{.requests = {.rows = {}, .otherwise = answer_request_with_lock<kRequests>},
                             .reports = kReportDescriptor,
                             .properties = {kProperties, &property_status}};

bool start() {
  optical_alg_register(kVandrelGroup, kPrimaryAlgorithmList, &vandrel_measurement);
  optical_alg_register(kVandrelGroup, kPrimaryAlgorithmList, &vandrel_rest);
  optical_alg_register(kVandrelGroup, kCompanionAlgorithmList, &vandrel_scheduler);
  comm_stats_add(kVandrel, comm_failed_reports[kVandrel]);
  return comm_iface_register(kVandrel, &kDevice) == 0;
}
}  // namespace

u8 vandrel_mode() { return static_cast<u8>(optical_clients[kVandrelClient].current); }

REGISTER_START(vandrel, start);

// The device for skin contact. It monitors whether the watch is worn, and reports changes to the host.
#include <algorithm>

#include "sense/optical/algorithm.h"
#include "sense/optical/frame_lock.h"
#include "sense/optical/modes.h"
#include "sense/platform/dock/tl_scm.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"
#include "sense/skin_contact/contact/calibration.h"
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/skin_contact/contact/generation.h"
#include "sense/skin_contact/episodes/pimbo.h"

namespace {
ContactSettings& contact = ferrane_settings.contact;

u32 device_name = 0x1'0000, board_revision = ~0u;
HidPropertyStatus property_status{.missing = 3, .requested = 1, .invalid = 1, .pending = 1};
constexpr HidProperty kProperties[] = {
    property(0, "device-name", device_name),
    property(1, "board-rev", board_revision),
    calibration(0x8000, "cal-FrBC", contact_calibration, 3, 3),
};

u8 mode() { return static_cast<u8>(optical_clients[kFerraneClient].current); }
IoStatus require_idle() { return mode() ? IoStatus::error : IoStatus::ok; }
IoStatus set_mode(const u8& mode) { return comm_status_to_hid_status(ferrane_mode_request(mode)); }

constexpr HidByteSetting kReportModes[] = {{&contact.snapshot_mode, 2}, {&contact.light_debug_mode, 2}};

IoStatus set_forced_contact_mode(const u8& force) {
  if (force > ContactSettings::kOnce || contact.cycles) return IoStatus::error;
  contact.force = force;
  return IoStatus::ok;
}

struct [[gnu::packed]] ContactCycleSettings {
  u8 on;
  u16 frames;
};
ContactCycleSettings contact_cycle_settings() { return {contact.cycles, contact.cycle_frames}; }
IoStatus set_contact_cycle_settings(const ContactCycleSettings& settings) {
  const bool is_forced =
      contact.force == ContactSettings::kAlways || contact.force == ContactSettings::kUnlessLightCheckFails;
  if (settings.on > 1 || !settings.frames || is_forced) return IoStatus::error;
  contact.cycles = settings.on;
  contact.cycle_frames = settings.frames;
  return IoStatus::ok;
}

IoStatus set_forced_result(const u8& result) {
  contact.forced_result =
      result <= ContactSettings::kForcedNoContact ? result : u8{ContactSettings::kNoForcedResult};
  return IoStatus::ok;
}

struct [[gnu::packed]] DeviceIdentity {
  u16 zero;
  u32 device_name, board_revision;
};
DeviceIdentity identity() { return {0, device_name, board_revision}; }
u8 unused_setting;

constexpr HidRequest kFerraneRequestTable[] = {
    {0x00, reads<mode>(), writes<set_mode>()},
    {0x20, reads(ferrane_settings.report_tag), writes(ferrane_settings.report_tag)},
    {0x30, reads(unused_setting), writes(unused_setting, 4), require_idle},
    {0x60, reads_bytes<kReportModes>(), writes_bytes<kReportModes>()},
    {0x61, reads(ferrane_settings.contact.force), writes<set_forced_contact_mode>(), require_idle},
    {0x64, reads(ferrane_settings.contact.always_reports),
     writes(ferrane_settings.contact.always_reports, 1)},
    {0x65, reads<contact_cycle_settings>(), writes<set_contact_cycle_settings>(), require_idle},
    {0x66, reads(ferrane_settings.contact.first_photodiode),
     writes(ferrane_settings.contact.first_photodiode, 1)},
    {0x67, reads(ferrane_settings.contact.second_photodiode),
     writes(ferrane_settings.contact.second_photodiode, 1)},
    {0x68, reads(ferrane_settings.contact.checks_modulated),
     writes(ferrane_settings.contact.checks_modulated, 1)},
    {0x69, reads(ferrane_settings.contact.uses_second_photodiode),
     writes(ferrane_settings.contact.uses_second_photodiode, 1)},
    {0x6A, reads(ferrane_settings.contact.forced_result), writes<set_forced_result>()},
    {0xA0, reads(property_status)},
    {0xF0, reads<identity>()},
};

constexpr hid_device kDevice{
    .requests = {.rows = {}, .otherwise = answer_request_with_lock<kFerraneRequests>},
    .reports = kFerraneReportDescriptor,
    .properties = {kProperties, &property_status}};

bool start() {
  contact = kContactHardwareTraits.settings;
  optical_alg_register(kFerraneGroup, kPrimaryAlgorithmList, &fr_druv);
  optical_alg_register(kHeartRateGroup, kAuxiliaryAlgorithmList, &pimbo);
  optical_add_mode_hook({.on_end = pimbo_on_mode_changed});
  comm_stats_add(kFerrane, contact_counters());
  comm_iface_register(kFerrane, &kDevice);
  return true;
}
}  // namespace

constinit const HidRequests kSharedFerraneRequests{kFerraneRequestTable, &kCommonRequests};

REGISTER_START(ferrane, start);

// The device of skin contact: the host has it watched whether the watch is worn, and hears when that changes.
#include <algorithm>

#include "common/numeric.h"
#include "sense/optical/algorithm.h"
#include "sense/optical/modes.h"
#include "sense/platform/dock/tl_scm.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/startup.h"
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/skin_contact/episodes/pimbo.h"

namespace {
ContactSettings& contact = ferrane_settings.contact;

u32 device_name = 0x1'0000, board_revision = ~0u;
u8 light_calibration[728];
HidPropertyStatus property_status{.missing = 3, .requested = 1, .invalid = 1, .pending = 1};
constexpr HidProperty kProperties[] = {
    property(0, "device-name", device_name),
    property(1, "board-rev", board_revision),
    calibration(0x8000, "cal-FrBC", light_calibration, 3, 3),
};

u8 mode() { return static_cast<u8>(optical_clients[kFerraneClient].current); }
IoStatus while_it_rests() { return mode() ? IoStatus::error : IoStatus::ok; }
IoStatus set_mode(const u8& wanted) {
  if (wanted > 1) return IoStatus::bad_argument;
  return comm_status_to_hid_status(optical_client_request(kFerraneClient, wanted));
}

constexpr HidByte kReportModes[] = {{&contact.snapshot_mode, 2}, {&contact.light_debug_mode, 2}};

IoStatus set_force(const u8& force) {
  if (force > ContactSettings::kOnce || contact.cycles) return IoStatus::error;
  contact.force = force;
  return IoStatus::ok;
}

struct [[gnu::packed]] Cycles {
  u8 on;
  u16 frames;
};
Cycles cycles() { return {contact.cycles, contact.cycle_frames}; }
IoStatus set_cycles(const Cycles& wanted) {
  const bool is_forced =
      contact.force == ContactSettings::kAlways || contact.force == ContactSettings::kUnlessLightsDiffer;
  if (wanted.on > 1 || !wanted.frames || is_forced) return IoStatus::error;
  contact.cycles = wanted.on;
  contact.cycle_frames = wanted.frames;
  return IoStatus::ok;
}

IoStatus set_result(const u8& result) {
  contact.wanted_result = result <= 2 ? result : 0;
  return IoStatus::ok;
}

#pragma pack(push, 1)
struct Limits {  // numbers in 1/256
  s32 ratio, calibrated_ratio;
  s8 levels[4];
  struct {
    s32 highest, lowest;
  } windows[2];
};
static_assert(sizeof(Limits) == 28);
struct Identity {
  u16 zero;
  u32 device_name, board_revision;
};
#pragma pack(pop)

Limits light_limits() {
  const LightLimits& from = ferrane_settings.lights;
  const auto fixed = [](float value) { return float_to_q_sat(8, value); };
  Limits limits{.ratio = fixed(from.ratio), .calibrated_ratio = fixed(from.calibrated_ratio)};
  for (u32 i = 0; i < 4; ++i) limits.levels[i] = static_cast<s8>(from.levels[i]);
  for (u32 i = 0; i < 2; ++i)
    limits.windows[i] = {fixed(from.windows[2 * i]), fixed(from.windows[2 * i + 1])};
  return limits;
}
IoStatus set_light_limits(const Limits& wanted) {
  constexpr s32 kLargestRatio = 2 << 8, kLargestWindow = 1000 << 8;
  const auto is_between = [](s32 value, s32 largest) { return value >= 0 && value <= largest; };
  if (!is_between(wanted.ratio, kLargestRatio) || !is_between(wanted.calibrated_ratio, kLargestRatio))
    return IoStatus::error;
  for (const auto& [highest, lowest] : wanted.windows)
    if (!is_between(highest, kLargestWindow) || !is_between(lowest, kLargestWindow) || lowest >= highest)
      return IoStatus::error;
  LightLimits& limits = ferrane_settings.lights;
  const auto real = [](s32 value) { return static_cast<float>(value) / 256; };
  limits.ratio = real(wanted.ratio);
  limits.calibrated_ratio = real(wanted.calibrated_ratio);
  for (u32 i = 0; i < 4; ++i) limits.levels[i] = wanted.levels[i];
  for (u32 i = 0; i < 2; ++i) {
    limits.windows[2 * i] = real(wanted.windows[i].highest);
    limits.windows[2 * i + 1] = real(wanted.windows[i].lowest);
  }
  return IoStatus::ok;
}
Identity identity() { return {0, device_name, board_revision}; }
u8 unused_setting;

constexpr HidRequest kRows[] = {
    {0x00, reads<mode>(), writes<set_mode>()},
    {0x20, reads(ferrane_settings.report_tag), writes(ferrane_settings.report_tag)},
    {0x30, reads(unused_setting), writes(unused_setting, 4), while_it_rests},
    {0x60, reads_bytes<kReportModes>(), writes_bytes<kReportModes>()},
    {0x61, reads(ferrane_settings.contact.force), writes<set_force>(), while_it_rests},
    {0x64, reads(ferrane_settings.contact.always_reports),
     writes(ferrane_settings.contact.always_reports, 1)},
    {0x65, reads<cycles>(), writes<set_cycles>(), while_it_rests},
    {0x66, reads(ferrane_settings.contact.first_photodiode),
     writes(ferrane_settings.contact.first_photodiode, 1)},
    {0x67, reads(ferrane_settings.contact.second_photodiode),
     writes(ferrane_settings.contact.second_photodiode, 1)},
    {0x68, reads(ferrane_settings.contact.checks_modulated),
     writes(ferrane_settings.contact.checks_modulated, 1)},
    {0x69, reads(ferrane_settings.contact.uses_second), writes(ferrane_settings.contact.uses_second, 1)},
    {0x6A, reads(ferrane_settings.contact.wanted_result), writes<set_result>()},
    {0xA0, reads(property_status)},
    {0xE0, reads<light_limits>(), writes<set_light_limits>()},
    {0xF0, reads<identity>()},
};

// This device's description names its usage twice.
constexpr auto kReports = [] {
  constexpr auto kDescription = report_descriptor(0x00, 0x08,
                                                  {{0x40, 172},
                                                   {0x43, 18},
                                                   {0x80, 14},
                                                   {0x81, 21},
                                                   {0x82, 15},
                                                   {0x91, 198},
                                                   {0xA1, 198},
                                                   {0x70, 184},
                                                   {0x92, 0}});
  constexpr u32 kPage = 3;
  std::array<u8, kDescription.size() + 2> result{};
  const auto usage = std::copy_n(kDescription.begin(), kPage, result.begin());
  usage[0] = 0x09;
  usage[1] = 0x08;
  std::copy(kDescription.begin() + kPage, kDescription.end(), usage + 2);
  return result;
}();
static_assert(kReports.size() == 107);

constexpr hid_device kDevice{.requests = {kRows, &kCommonRequests},
                             .reports = kReports,
                             .properties = {kProperties, &property_status}};

bool start() {
  optical_alg_register(kFerraneGroup, kPrimaryList, &fr_druv);
  optical_alg_register(kHeartRateGroup, kAuxiliaryList, &pimbo);
  comm_iface_register(kFerrane, &kDevice);
  return true;
}
}  // namespace

START(ferrane, start);

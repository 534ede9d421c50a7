// The host's window into the optical measurements.
#include "sense/optical/front_end.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/startup.h"

namespace {
u32 device_name, board_revision, calibration_group;
u8 light_calibration[828], cycle_calibration[272];
HidPropertyStatus property_status{.missing = 0x7, .requested = 0x3, .invalid = 0x3, .pending = 0x3};
constexpr HidProperty kProperties[] = {
    property(0, "device-name", device_name),
    property(1, "board-rev", board_revision),
    calibration(0x8001, "cal-OpCY", cycle_calibration, 2, 2),
    calibration(0x8000, "cal-OpRE", light_calibration, 3, 5),
    property(2, "calibration-adjust-group", calibration_group),
};

constexpr auto kReports = report_descriptor(
    0x15, 0x10, {{0x32, 789},  {0x57, 1520}, {0x33, 17},   {0x56, 1366}, {0x34, 1366}, {0x55, 672},
                 {0x40, 1498}, {0x54, 612},  {0x41, 72},   {0x53, 552},  {0x42, 32},   {0x52, 432},
                 {0x43, 18},   {0x51, 372},  {0x47, 53},   {0x50, 270},  {0x48, 31},   {0x60, 33},
                 {0x49, 33},   {0x61, 277},  {0x58, 1664}, {0x99, 19},   {0x9A, 11}});
static_assert(kReports.size() == 245);

struct [[gnu::packed]] Identity {
  u16 zero = 0;
  u32 device_name, board_revision, five = 5, another_five = 5;
};
Identity identity() { return {.device_name = device_name, .board_revision = board_revision}; }

constexpr HidRequest kRows[] = {
    {0xF0, reads<identity>()},
};

constexpr hid_device kDevice{.requests = {kRows, &kFrontEndRequests},
                             .reports = kReports,
                             .properties = {kProperties, &property_status},
                             .trigger = front_end_switch_on};

bool start() {
  comm_iface_register(kOptical, &kDevice);
  return true;
}
}  // namespace

START(optical, start);

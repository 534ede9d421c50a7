// The touch device of watches whose touch controller finds contacts by itself. Forwards the controller's reports to the
// host.
#include "sense/touch/contacts/contact_report.h"
#include "sense/touch/device/controller.h"
#include "sense/touch/device/device.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/log.h"

namespace {
constexpr hid_prop kProperties[] = {{hid_prop::report, 0xA7, "reset"},
                                    {hid_prop::value, kLinkSwitchPropertyId, "cs"}};
constexpr auto kReportDescriptor = describe_touch_reports({0x43, 0x44, 0x45, 0x54});
SaturatingCounter statistics_of_link[35], frame_statistics[18];
}  // namespace

constinit const TouchThreadConfig kTouchThread{.stack_size = 1536, .priority = 28};
constinit const hid_device kTouchDevice{.requests = {.rows = {}, .otherwise = tulvo_ctl_request},
                                        .reports = kReportDescriptor,
                                        .more = kProperties,
                                        .set_value = tulvo_cmd_set_enable,
                                        .get_value = tulvo_cmd_get_enable,
                                        .trigger = tulvo_start};

std::span<SaturatingCounter> touch_statistics() { return frame_statistics; }
std::span<SaturatingCounter> link_statistics() { return statistics_of_link; }

bool initialise_glass() { return true; }
void tulvo_frame_process(std::span<const u8> packet, u32 flags) {
  const bool has_contacts = packet[0] == kContactReport || packet[0] == kFrameReport;
  if (has_contacts)
    send_contact_report(packet, flags);
  else
    tulvo_iface_xfer(packet.data(), static_cast<u32>(packet.size()), flags);
}
void run_jobs_requested_by_host() {}
void on_mode_changed(const ModeRecord&) {}
void on_settings_changed() {}

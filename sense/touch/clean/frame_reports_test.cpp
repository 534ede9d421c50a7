#include "sense/touch/clean/frame_reports.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "sense/touch/clean/state.h"
#include "sense/touch/contacts/contact_report.h"
#include "sense/touch/device/log.h"
#include "sense/touch/device/settings.h"

CleanTouchState touch_state;
void denoise_frame(const CleanGlassGeometry&, s16 (&)[kCleanGlassNodeCount]) {}

namespace {
std::vector<u8> sent;  // numbers of the reports
}  // namespace
bool tulvo_iface_xfer(const void* report, u32, u32) {
  sent.push_back(*static_cast<const u8*>(report));
  return true;
}
bool send_contact_report(std::span<const u8> report, u32 flags) {
  return tulvo_iface_xfer(report.data(), static_cast<u32>(report.size()), flags);
}

// The controller's report waits for the next frame, whose image replaces the controller's own.
TEST(CleanTouchReports, NoImageFollowsAfterTheHostHasDisabledThem) {
  std::vector<u8> report(sizeof(FrameReportHeader) + sizeof last_images.cleaned);
  report[0] = kImageReport;
  report[offsetof(FrameReportHeader, image_size)] = sizeof last_images.cleaned;
  touch_settings.forwarding = kImages;
  handle_controller_report(report, 1);
  report_image();
  EXPECT_EQ(sent, std::vector<u8>{kImageReport});

  handle_controller_report(report, 1);
  touch_settings.forwarding = 0;
  report_image();
  touch_settings.forwarding = kImages;
  report_image();
  EXPECT_EQ(sent.size(), 1u) << "the waiting image is outdated";
}

// The palm touches the glass before the first frame after the gesture mode, so the reports hide its flag.
TEST(CleanTouchReports, HostLearnsThatAHiddenPalmIsGone) {
  touch_settings.forwarding = kContacts;
  TouchContacts& contacts = touch_state.contacts();
  touch_latch.is_armed = 1;
  const auto reports_of_frame = [&](u16 flags) {
    contacts.previous_flags = std::exchange(contacts.flags, flags);
    const std::size_t before = sent.size();
    const CleanFrame frame{.flags = CleanFrame::kUpdateLargeObjectLatch};
    update_large_object_latch(frame);
    report_contacts(frame, 1);
    return sent.size() - before;
  };
  EXPECT_EQ(reports_of_frame(kLargeObject), 1u);
  EXPECT_EQ(reports_of_frame(0), 1u);
}

// needs: sense/variants/second_generation/skin_contact/limits.cpp
#include <gtest/gtest.h>

#include "sense/skin_contact/contact/contact_detector.h"

// A frame without enough light normally has the result that there is no contact. But if the host has ended the
// detection, the result stays undecided.
TEST(ContactEnd, IsNotReportedIfTheHostEndsDetection) {
  for (const bool is_ended_by_host : {false, true}) {
    const ContactSettings settings;
    ContactDetector detector(settings, {.adjust_gain = [] {}, .modulate = [](bool) {}});
    ContactFrame frame{.content = ContactFrame::kMeasured, .drive = {.current = 10, .gain = 12}};
    detector.arm();
    for (u32 i = 0; i < 10 && detector.state() != ContactDetector::kChecking; ++i) detector.step(frame);
    EXPECT_EQ(detector.result(), ContactDetector::kUndecided);
    if (is_ended_by_host) detector.disarm();
    detector.step(frame);
    EXPECT_EQ(detector.result(), is_ended_by_host ? ContactDetector::kUndecided : ContactDetector::kOffSkin);
  }
}

#include "sense/touch/contacts/contact_report.h"

#include <gtest/gtest.h>

namespace {
// Once the finger has been lifted, no later frame is news. If its report is lost, the host still sees the finger.
TEST(ContactReportFilter, RepeatsTheLastReportUntilTheLinkHasRoom) {
  constexpr u8 kOnlyContacts = 1;
  ContactReportFilter gate;
  const struct {
    const char* frame;
    bool has_contacts, has_room, should_send;
  } kFrames[] = {{"a finger touches", true, true, true},
                 {"it is lifted, but the link is full", false, false, true},
                 {"the link is still full", false, false, true},
                 {"the link has room", false, true, true},
                 {"nothing has changed", false, true, false}};
  for (const auto& [frame, has_contacts, has_room, should_send] : kFrames) {
    EXPECT_EQ(gate.should_send(0, has_contacts, kOnlyContacts), should_send) << frame;
    if (should_send) gate.record_send_attempt(has_room, 0);
  }
}
}  // namespace

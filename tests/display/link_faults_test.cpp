// needs: images/dispfw
// If the host violates the protocol of the display link, the firmware stops with a message that names the violated
// rule.
#include <gtest/gtest.h>

#include "host/display/machine.h"

namespace {
constexpr LinkMessage call_on(u32 stream, u32 opener, bool opens, u32 offset = 0, u32 length = 12) {
  LinkMessage message;
  message.type = kLinkCall;
  message.opener = opener;
  message.opens = opens;
  message.stream = stream;
  message.offset = offset;
  message.length = length;
  return message;
}
LinkMessage with_type(u32 type, u32 phase) {
  LinkMessage message;
  message.type = type;
  message.phase = phase;
  return message;
}

std::string stop_after(LinkMessage message) {
  host::DisplayMachine machine;
  machine.session.boot();
  machine.driver.link.open();
  machine.session.mailbox[kDisplayLinkEndpointId].send(message.word);
  EXPECT_TRUE(machine.session.run_until_stopped());
  return machine.session.describe_stop();
}

TEST(DisplayLink, StopsTheFirmwareOnAProtocolViolation) {
  constexpr bool kOpens = true;
  const struct {
    LinkMessage message;
    const char* reason;
  } cases[] = {
      {with_type(3, kLinkRequest), "ap_link: unsupported message type [3]"},
      {with_type(kLinkCall, 2), "ap_link: unsupported message seq [2]"},
      {call_on(5, kHostSide, kOpens), "ap_link: stream id overflow: 5"},
      {call_on(0, kFirmwareSide, kOpens), "ap_link: link_msg_int_handler failed with 0x"},
      {call_on(1, kFirmwareSide, !kOpens), "ap_link: cannot find stream for message"},
      {call_on(0, kHostSide, kOpens, 0, 8), "payload size too small: 8 < 12"},
      {call_on(0, kHostSide, kOpens, 0x7FF8), "shared_to_ptr_memcpy failed with 0x6"},
      {call_on(0, kHostSide, kOpens, 0, 0x8001), "payload too big: 32769 > 32768"},
      {call_on(0, kHostSide, kOpens, 0, 16), "payload size mismatch: 16 != 12"},
  };
  for (const auto& [message, reason] : cases)
    EXPECT_NE(stop_after(message).find(reason), std::string::npos) << reason;
}

TEST(DisplayLink, LogsTheCallThatStoppedTheFirmware) {
  host::DisplayMachine machine;
  machine.session.boot();
  machine.driver.connect();
  std::string last;
  machine.session.on_statement = [&](const host::TranscriptEntry& statement) { last = statement.text; };
  const u8 too_short[4] = {7};
  EXPECT_THROW(machine.driver.link.send_call(host_calls::swap_start.selector, too_short, {}),
               host::ImageStopped);
  EXPECT_EQ(last, "swap_start( 07 00 00 00), no answer");
}
}  // namespace

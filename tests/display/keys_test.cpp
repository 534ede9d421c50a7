// Access of the display image to a system management controller that may be slow or not answer.
#include "tests/display/keys.h"

#include <gtest/gtest.h>

#include "host/display/machine.h"

namespace {
using host::DisplayAnswer;

std::vector<std::byte> bytes(std::string_view text) {
  const auto all = host::to_display_bytes(text);
  return {all.begin(), all.end()};
}

class Keys : public testing::Test {
 protected:
  Keys() {
    // With this argument, the host controls the panel's supplies and pins instead of the firmware. So after the start,
    // the firmware only accesses the management controller when this test requests it.
    display.session.image.patches().set('bArg', "gxv_vistub=1");
    display.session.boot();
    sessions.connect();
    sessions["zlksmc-service"];
    display.controller.keys = {{'FAN0', bytes("ab")}, {'LONG', bytes("a value of 20 bytes.")}};
  }

  u16 send(u16 type, u32 key, std::string_view data = "", u32 answer_size = 0) {
    std::vector<std::byte> payload(sizeof(u32));
    for (const auto part : {bytes_of(key), host::to_display_bytes(data)})
      payload.insert(payload.end(), part.begin(), part.end());
    const u32 interface = sessions["zlksmc-service"].interface;
    return sessions.send(interface, {.category = PacketCategory::command,
                                     .type = type,
                                     .response_size = answer_size,
                                     .payload = payload});
  }
  DisplayAnswer send_command(u16 type, u32 key, std::string_view data = "", u32 answer_size = 0) {
    return sessions.await_answer(send(type, key, data, answer_size));
  }
  // Lets the silent controller answer after the host has requested sleep. The image must not sleep before the answer to
  // the active command.
  void sleep_and_wake() {
    display.session.management.request_power(KSQ_POWER_SLEEP);
    display.session.run_for(100 * soc::kMillisecond);
    EXPECT_FALSE(display.chip.core.is_off());
    display.controller.hold_back_answers(false);
    ASSERT_TRUE(display.session.run_until([&] { return display.chip.core.is_off(); }));
    display.chip.start(chip::kRamAddress);
    ASSERT_TRUE(display.session.run_until(display.session.is_up));
  }

  host::DisplayMachine display{"tests/display/keys"};
  host::DisplaySessions& sessions = display.sessions(33);
};

TEST_F(Keys, SupportReadingWritingAndCombinedWriteReadRequests) {
  EXPECT_EQ(send_command(kReadKey, 'FAN0', "", 4).data, bytes("ab"));
  EXPECT_EQ(send_command(kReadKey, 'LONG', "", 20).data, bytes("a value of 20 bytes."));
  EXPECT_EQ(send_command(kReadKey, 'LONG', "", 16).status, IoStatus::bad_argument);
  EXPECT_EQ(static_cast<u32>(send_command(kReadKey, 'NONE', "", 4).status), 0xE008'0084u);

  const std::string longest(120, 'x');
  display.controller.keys['LOGO'] = bytes(longest);
  display.controller.keys['LOGO'][119] = std::byte{};
  EXPECT_EQ(send_command(kWriteKey, 'LOGO', longest).status, IoStatus::ok);
  EXPECT_EQ(display.controller.keys['LOGO'], bytes(longest));

  display.controller.actions['SWAP'] = [](std::span<const std::byte> input) {
    return std::vector(input.rbegin(), input.rend());
  };
  EXPECT_EQ(send_command(kWriteReadKey, 'SWAP', "12345", 5).data, bytes("54321"));
  EXPECT_EQ(send_command(kWriteReadKey, 'SWAP', "12345", 4).status, IoStatus::bad_argument);
}

TEST_F(Keys, SilentControllerDoesNotBlockOtherSessions) {
  display.controller.hold_back_answers(true);
  const u16 first = send(kReadKey, 'FAN0', "", 4), second = send(kReadKey, 'LONG', "", 20);
  display.session.run_for(soc::kSecond);
  EXPECT_TRUE(sessions.answers.empty());
  // At the start, the image has asked the controller for the address of the shared memory. Of the two commands above,
  // it has only sent the first, because only one command can be active at a time.
  EXPECT_EQ(display.controller.commands.size(), 2u);
  display.system.connect();
  EXPECT_EQ(display.system["system"].property("name").text, "system");

  sleep_and_wake();
  EXPECT_EQ(sessions.await_answer(first).data, bytes("ab"));
  EXPECT_EQ(sessions.await_answer(second).status, IoStatus::not_running);
  EXPECT_EQ(send_command(kReadKey, 'LONG', "", 20).data, bytes("a value of 20 bytes."));
}

TEST_F(Keys, SleepWaitsForASingleActiveCommand) {
  display.controller.hold_back_answers(true);
  const u16 command = send(kReadKey, 'FAN0', "", 4);
  display.session.run_for(soc::kMillisecond);
  sleep_and_wake();
  EXPECT_EQ(sessions.await_answer(command).data, bytes("ab"));
}
}  // namespace

// needs: images/hubfw
// The always-on image with a simulated Bluetooth controller.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/links/bluetooth/protocol.h"

namespace {
struct Booted : host::HubMachine {
  Booted() {
    session.boot();
    session.run_for(10 * soc::kMillisecond);  // time to switch the sensors on
  }
};

struct Bluetooth : testing::Test {
  void send_word(BluetoothCommand command, u64 value) {
    controller[32].send(bluetooth_word(command, value).word);
    session.run_for(soc::kMillisecond);
  }
  void expect_word(BluetoothCommand command, u64 value) {
    const auto word = controller[32].receive();
    ASSERT_TRUE(word) << command;
    EXPECT_EQ(*word, bluetooth_word(command, value).word);
  }
  IoStatus enable_link(bool on) {
    return control.command(kEnableBluetoothLinkCommandCode, bytes_of(u8{on})).status;
  }
  void open() {
    EXPECT_EQ(enable_link(true), IoStatus::ok);
    send_word(PELMO_BEV_START, kBluetoothLinkVersion);
    expect_word(PELMO_BEV_START, kBluetoothLinkVersion);
    send_word(PELMO_BEV_TRANSPORT_READY, 0);
    expect_word(PELMO_BEV_TRANSPORT_READY, 0);
  }
  void send(u8 sequence, std::string_view payload) {
    host::HubMessageData record{std::byte{1}, std::byte(payload.size()), std::byte{sequence}, {}};
    for (const char c : payload) record.push_back(std::byte(c));
    for (u64 i = 0; i < record.size(); ++i) from_controller.set(i, std::to_integer<u64>(record[i]), 1);
    send_word(kBluetoothRecordAvailable, sequence);
  }
  std::string stop() {
    return session.run_until_stopped(soc::kMillisecond) ? session.describe_stop() : "is alive";
  }

  Booted machine;
  host::Session& session = machine.session;
  host::HubService& control = machine.driver.service("bev-pelmo-bt-control");
  host::Mailbox controller{machine.chip.core, machine.chip.link(4).peer};
  soc::RegisterStorage& from_controller = machine.chip.window("bluetooth control");
  soc::RegisterStorage& to_controller = machine.chip.window("bluetooth state");
};

TEST_F(Bluetooth, ControllerGetsNoAnswerUntilTheHostEnablesTheLink) {
  send_word(PELMO_BEV_START, kBluetoothLinkVersion);
  EXPECT_FALSE(controller[32].has_message());
  EXPECT_EQ(control.command(kEnableBluetoothLinkCommandCode).status, IoStatus::bad_argument);
  open();
}

TEST_F(Bluetooth, CanBeEnabledAgainAtAnyTime) {
  EXPECT_EQ(enable_link(true), IoStatus::ok);
  send_word(PELMO_BEV_START, kBluetoothLinkVersion);
  expect_word(PELMO_BEV_START, kBluetoothLinkVersion);
  EXPECT_EQ(enable_link(true), IoStatus::ok);
  send_word(PELMO_BEV_TRANSPORT_READY, 0);
  expect_word(PELMO_BEV_TRANSPORT_READY, 0);
  send_word(kBluetoothLoopback, 1);
  send(1, "123456789");
  expect_word(kBluetoothAcknowledge, 1);
  expect_word(kBluetoothRecordAvailable, 0);
  EXPECT_EQ(enable_link(true), IoStatus::ok);
  send(2, "123456789");
  expect_word(kBluetoothAcknowledge, 2);
  EXPECT_FALSE(controller[32].has_message()) << "the first answer is still there";
}

// The host switches the link off and on while the controller starts it, and the controller repeats its messages because
// the answers are late.
TEST_F(Bluetooth, ControllerCanStartTheLinkAfterAnInterruptedStart) {
  EXPECT_EQ(enable_link(true), IoStatus::ok);
  send_word(PELMO_BEV_START, kBluetoothLinkVersion);
  expect_word(PELMO_BEV_START, kBluetoothLinkVersion);
  EXPECT_EQ(enable_link(false), IoStatus::ok);
  EXPECT_EQ(enable_link(true), IoStatus::ok);
  send_word(PELMO_BEV_TRANSPORT_READY, 0);
  EXPECT_FALSE(controller[32].has_message());
  open();
  send_word(PELMO_BEV_TRANSPORT_READY, 0);
  EXPECT_FALSE(controller[32].has_message());
  send(1, "123456789");
  expect_word(kBluetoothAcknowledge, 1);
}

// The registers hold one answer at a time. The next answer waits until the controller has read the previous one.
TEST_F(Bluetooth, HubReturnsTheControllersRecordsInLoopbackMode) {
  open();
  send(7, "ignored");
  expect_word(kBluetoothAcknowledge, 7);
  send_word(kBluetoothLoopback, 1);
  for (const u8 sequence : {8, 9}) {
    send(sequence, "123456789");
    expect_word(kBluetoothAcknowledge, sequence);
    if (sequence == 8) expect_word(kBluetoothRecordAvailable, 0);
  }
  for (const u32 answer : {0, 1}) {
    EXPECT_EQ(to_controller.get(0), 0x0609u | answer << 16);
    EXPECT_EQ(to_controller.get(4), 0x0901u | (8 + answer) << 16);
    EXPECT_EQ(to_controller.get(8, 2), 0x29B1u) << "the check of these digits";
    EXPECT_FALSE(controller[32].has_message());
    send_word(kBluetoothAcknowledge, answer);
    if (answer == 0) expect_word(kBluetoothRecordAvailable, 1);
  }
  // Only the image's Bluetooth link may send this command to services, not the host.
  constexpr u32 kRecordMessage = 267;
  EXPECT_EQ(control.command(kRecordMessage).status, IoStatus::unsupported);
  EXPECT_EQ(enable_link(false), IoStatus::ok);
  open();
  send(1, "123456789");
  expect_word(kBluetoothAcknowledge, 1);
  expect_word(kBluetoothRecordAvailable, 0);
}

// The controller gets no answer until the image has started again, and repeats its message.
TEST_F(Bluetooth, ImageCanRestartWhileTheControllerRepeatsAMessage) {
  open();
  machine.restart();
  for (int i = 0; i < 20; ++i) send_word(PELMO_BEV_START, kBluetoothLinkVersion);
  ASSERT_TRUE(session.run_until(session.is_up, soc::kSecond));
  session.run_for(10 * soc::kMillisecond);  // time to switch the sensors on
  open();
}

TEST_F(Bluetooth, FirmwareAbortsIfTheControllerSendsATooLongRecord) {
  open();
  from_controller.set(0, 61 << 8);
  controller[32].send(bluetooth_word(kBluetoothRecordAvailable, 1).word);
  EXPECT_NE(stop().find("assert"), std::string::npos);
}

// The Bluetooth controller restarts the link before it has read the image's first answer, while a second one is
// waiting. In loopback mode, the image also answers before the link was started.
TEST_F(Bluetooth, LinkRestartDiscardsAnswersThatTheControllerHasNotRead) {
  for (const bool was_started : {false, true}) {
    SCOPED_TRACE(was_started);
    const int start_messages = was_started ? 2 : 1;
    EXPECT_EQ(enable_link(false), IoStatus::ok);
    if (was_started)
      open();
    else
      EXPECT_EQ(enable_link(true), IoStatus::ok);
    send_word(kBluetoothLoopback, 1);
    for (const u8 sequence : {1, 2}) {
      send(sequence, "123456789");
      expect_word(kBluetoothAcknowledge, sequence);
      if (sequence == 1) expect_word(kBluetoothRecordAvailable, 0);
    }
    for (int i = 0; i < start_messages; ++i) {
      send_word(PELMO_BEV_START, kBluetoothLinkVersion);
      expect_word(PELMO_BEV_START, kBluetoothLinkVersion);
    }
    send_word(PELMO_BEV_TRANSPORT_READY, 0);
    expect_word(PELMO_BEV_TRANSPORT_READY, 0);
    send(1, "123456789");
    expect_word(kBluetoothAcknowledge, 1);
    expect_word(kBluetoothRecordAvailable, 0);
    EXPECT_FALSE(controller[32].has_message());
  }
}
}  // namespace

// needs: images/dispfw
// Functions that the services of every display link provide. They are tested with the services of the built-in panel.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/display/av_session.h"
#include "host/display/panel_driver.h"

namespace {
enum Endpoint : u32 { kController = 36, kDevice = 39, kService = 40 };
enum ServiceCommand : u32 {
  kGetUnit = 5,
  kSetVirtualEdidMode = 8,
  kCopyEdid = 9,
  kCopyPhysicalAddress = 10,
  kReadI2C = 11,
  kGetLinkData = 25
};

struct Display : host::DisplayMachine {
  Display() {
    session.image.patches().set('bArg', "gxv_vistub=1");  // the host, not the firmware, starts the link
    session.boot();
    driver.emplace(*this);
    for (const u32 endpoint : {kDevice, kService}) sessions(endpoint).connect();
    EXPECT_EQ(driver->set_power(true), IoStatus::ok);
  }
  host::AvSession service() { return {sessions(kService), "pyxav-service-zorc"}; }

  std::optional<host::PanelDriver> driver;
};

std::vector<std::string> commands_of(const host::Property& log) {
  std::vector<std::string> names;
  for (const auto& event : log.members)
    if (const auto* const command = event["EventPayload"].find("Command")) names.push_back(command->text);
  return names;
}

TEST(AVLink, ServicesKeepALogOfTheirEvents) {
  Display display;
  EXPECT_EQ(display.driver->start(), IoStatus::ok);
  EXPECT_EQ(display.driver->stop(), IoStatus::ok);
  const auto log = display.sessions(kDevice)["pyxav-device"].property("EventLog");
  const auto names = commands_of(log);
  EXPECT_EQ(names, (std::vector<std::string>{"DidStartLink", "WillStopLink"}));
  EXPECT_EQ(log.members.back()["EventPayload"]["Link"]["LinkData"]["Timing"]["HorizontalAttributes"]["Active"]
                .number,
            396u);
}

TEST(AVLink, InvalidRecordsAreRefused) {
  Display display;
  auto service = display.service();
  const AVRecordHeader good{.index = kGetUnit, .size = 32};
  EXPECT_EQ(service.send(good).status, IoStatus::ok);
  AVRecordHeader magic = good, index = good, size = good, empty = good;
  magic.magic = 0;
  index.index = 26;
  size.size = 48;
  empty.index = 13;
  for (const auto& header : {magic, index, size, empty})
    EXPECT_EQ(service.send(header).status, IoStatus::unknown);
  // The answer has space for 16 bytes, so a request for 17 bytes is refused.
  const auto read =
      service.send_command_with_data(kReadI2C, 64, 16, [](AVRecord& fields) { fields.set(2, u32{17}); });
  EXPECT_EQ(read.get<IoStatus>(3), IoStatus::bad_argument);
  service.command(kSetVirtualEdidMode, 32, [](AVRecord& fields) {
    fields.set(0, u8{1});
    fields.set(1, u32{128});
  });
  const auto description = service.send_command_with_data(kReadI2C, 64, 8, [](AVRecord& fields) {
    fields.set(0, u32{0x50});
    fields.set(2, u32{8});
  });
  EXPECT_EQ(description.get<IoStatus>(3), IoStatus::unsupported);  // the panel provides no EDID
  // The panel has one video link, which comes from the pipe, and no audio link.
  const auto get_link = [&](u32 kind, u8 direction) {
    const auto choose = [=](AVRecord& fields) { fields.set(18, kind), fields.set(19, direction); };
    return service.command(kGetLinkData, 320, choose).get<IoStatus>(17);
  };
  EXPECT_EQ(get_link(kAvVideo, 0), IoStatus::ok);
  EXPECT_EQ(get_link(kAvVideo, 1), IoStatus::unsupported);
  EXPECT_EQ(get_link(kAvAudio, 0), IoStatus::unsupported);
}

// The panel provides no EDID, but external displays do. The host can make the firmware simulate such a display.
TEST(AVLink, HostCanSimulateADisplayWithAnEdid) {
  Display display;
  auto service = display.service();
  EXPECT_THROW(service.copy(kCopyEdid), std::runtime_error);
  display.driver->wake();
  service.command(kSetVirtualEdidMode, 32, [](AVRecord& fields) { fields.set(0, u8{1}); });
  EXPECT_EQ(service.copy(kCopyEdid).text.size(), 256u);
  const auto product = display.sessions(kService)["pyxav-service"].property("ProductAttributesEDID");
  EXPECT_EQ(product["ProductName"].text, "LG TV");
  const auto bytes = service.send_command_with_data(kReadI2C, 64, 8, [](AVRecord& fields) {
    fields.set(0, u32{0x50});
    fields.set(1, u32{128});
    fields.set(2, u32{8});
  });
  EXPECT_EQ(bytes.get<IoStatus>(3), IoStatus::ok);
  EXPECT_EQ(bytes.get<u8>(4), 2u);
  EXPECT_EQ(display.driver->start(), IoStatus::ok);  // the panel still starts while a display is simulated
}

TEST(AVLink, PhysicalAddressIsRemovedWithTheSimulatedDisplay) {
  Display display;
  auto service = display.service();
  display.driver->wake();
  const auto simulate = [&](u8 mode) {
    service.command(kSetVirtualEdidMode, 32, [=](AVRecord& fields) { fields.set(0, mode); });
  };
  simulate(1);
  EXPECT_EQ(service.copy(kCopyPhysicalAddress).text.size(), 2u);
  simulate(0);
  EXPECT_THROW(service.copy(kCopyPhysicalAddress), std::runtime_error);
}

// If the host has not opened the video interface, the firmware opens it for each command, and closes it afterwards.
TEST(AVLink, ClosesTheVideoInterfaceThatItOpenedForACommand) {
  Display display;
  display.driver->wake();
  host::AvSession interface(display.sessions(41), "pyxav-video-interface-zorc");
  const auto prepare = interface.command(14, 0x120, [](AVRecord& fields) { fields.set(16, u8{0}); });
  EXPECT_EQ(prepare.get<IoStatus>(17), IoStatus::ok);
  const auto before = display.chip.now();
  display.driver->sleep();  // need not wait: the firmware has closed the interface after the command
  EXPECT_LT(display.chip.now() - before, soc::kSecond);
}

// After the host has disconnected, the services must be in the same state as before its first connection.
TEST(AVLink, IsReusableAfterEveryDisconnect) {
  Display display;
  const auto use = [&](soc::Time stay) {
    display.driver->sleep();
    display.driver->wake();
    host::AvSession(display.sessions(41), "pyxav-video-interface-zorc").command(6, 32);
    auto& sessions = display.sessions(41);
    const host::AvSession interface(sessions, "pyxav-video-interface-zorc");
    for (int i = 0; i < 5; ++i) interface.begin({.index = 8, .size = 0x120});
    display.session.run_for(stay);
    sessions.disconnect();
    display.session.run_for(soc::kMillisecond);
    sessions.connect();
  };
  display.system.connect();
  u64 before = 0;
  for (u32 i = 0; i < 80; ++i) {
    use(i % 40 * 5 * soc::kMicrosecond);
    // By now the event logs are full, so memory use should stay constant.
    if (i == 39) before = display.firmware_object_count();
  }
  EXPECT_EQ(display.firmware_object_count(), before);
  EXPECT_EQ(display.driver->start(), IoStatus::ok);
}

// Each command must be answered exactly once, even if there is no memory for the command.
TEST(AVLink, AnswersEachOfManySimultaneousCommands) {
  constexpr u32 kCommands = 60;
  Display display;
  auto& sessions = display.sessions(kController);
  const host::AvSession controller(sessions, "pyxav-controller-zorc");
  std::vector<u16> numbers;
  for (u32 i = 0; i < kCommands; ++i) numbers.push_back(controller.begin({.index = kGetUnit, .size = 32}));
  u32 done = 0;
  for (const u16 number : numbers) {
    const IoStatus status = sessions.await_answer(number).status;
    EXPECT_TRUE(status == IoStatus::ok || status == IoStatus::no_memory);
    done += status == IoStatus::ok;
  }
  EXPECT_GE(done, 32u);
  EXPECT_TRUE(sessions.answers.empty());
}
}  // namespace

// The always-on image with a simulated system management controller.
#include "tests/hub/links/controller.h"

#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/hub/system_controller.h"
#include "hub/application/protocol.h"
#include "hub/framework/board/smc_keys.h"

namespace {
struct Booted : host::HubMachine {
  Booted() : HubMachine("tests/hub/links/controller") { session.boot(); }
};

struct SystemController : testing::Test {
  u16 read(u32 key, u32 length) {
    const u32 request[] = {key, length};
    return compass.send(kReadController, bytes_of(request));
  }
  const host::HubAnswer& answer_to(u16 tag, soc::Time max_latency = soc::kSecond) {
    EXPECT_TRUE(session.run_until([&] { return compass.answers.contains(tag); }, max_latency)) << tag;
    return compass.answers[tag];
  }
  u64 reported(u32 property) {
    return Reader(compass.command(kGetValue, bytes_of(property)).data).read<u64>();
  }
  static host::HubMessageData bytes(std::string_view text) {
    const auto bytes = std::as_bytes(std::span(text));
    return {bytes.begin(), bytes.end()};
  }

  Booted machine;
  host::Session& session = machine.session;
  host::SystemController& controller = machine.controller;
  host::HubService& compass = machine.driver.service("compass");
  host::HubService& control = machine.driver.service("smc-control");
};

// Four requests wait until the controller is connected; the queue has no room for a fifth.
TEST_F(SystemController, AnswersRequestsInOrder) {
  controller.keys = {{'ab00', bytes("ab")}, {'ab01', bytes("abcd")}, {'ab02', bytes("abcdefgh")}};
  const u32 wanted[] = {'ab02', 'none', 'ab00', 'ab01', 'ab00'};
  std::vector<u16> tags;
  for (const u32 key : wanted) tags.push_back(read(key, 8));
  EXPECT_EQ(answer_to(tags[4]).status, IoStatus::no_space);
  EXPECT_FALSE(compass.answers.contains(tags[0]));

  EXPECT_EQ(controller.connect(), IoStatus::ok);
  EXPECT_EQ(answer_to(tags[0]).data, bytes("abcdefgh"));
  EXPECT_EQ(answer_to(tags[1]).status, IoStatus::error);
  EXPECT_EQ(answer_to(tags[2]).data, bytes("ab"));
  EXPECT_EQ(answer_to(tags[3]).data, bytes("abcd"));
  EXPECT_EQ(controller.requested_keys, (std::vector<u32>(wanted, wanted + 4)));
}

// The late answer must not be used for the next request.
TEST_F(SystemController, LateAnswerDoesNotCompleteTheNextRequest) {
  EXPECT_EQ(controller.connect(), IoStatus::ok);
  controller.keys = {{'ab00', bytes("ab")}, {'ab01', bytes("cd")}};
  controller.delay = 600 * soc::kMillisecond;
  const u16 first = read('ab00', 2), second = read('ab01', 2);
  session.run_for(499 * soc::kMillisecond);
  EXPECT_FALSE(compass.answers.contains(first));
  controller.delay = 200 * soc::kMillisecond;
  EXPECT_EQ(answer_to(first, 2 * soc::kMillisecond).status, IoStatus::timed_out);
  EXPECT_EQ(answer_to(second).data, bytes("cd"));
}

TEST_F(SystemController, HubImageStopsIfTheControllerNeverConnects) {
  read('ab00', 2);
  EXPECT_TRUE(session.run_until_stopped(61 * soc::kSecond));
  EXPECT_NE(session.describe_stop().find("SMC-BEV Link failed to be ready in time"), std::string::npos);
}

TEST_F(SystemController, ReportsMagneticDisturbancesToTheCompass) {
  controller.keys = {{'TP2d', bytes("\x01\x02\x03\x04\x05\x06\x07\x08")}};
  EXPECT_EQ(controller.connect(), IoStatus::ok);
  session.run_for(1100 * soc::kMillisecond);
  EXPECT_EQ(reported(225), 0x0807'0605'0403'0201u);
  for (const auto& [path, current] : {std::pair<u8, u64>{1, 10}, {2, 0}, {3, 0}}) {
    controller.report(kBatteryChargePathReport, bytes_of(BatteryChargePathReport{10, 20u + path, path}));
    session.run_for(soc::kMillisecond);
    EXPECT_EQ(reported(213), current);
    EXPECT_EQ(reported(218), path < 3 ? 20u + path : 22) << "there is no path 3";
  }
}

TEST_F(SystemController, HubReleasesPinsAndSwitchesADeviceOffAtTheControllersRequest) {
  EXPECT_EQ(controller.connect(), IoStatus::ok);
  soc::RegisterStorage& pins = machine.board.pins;
  const u64 before = pins.get(4 * 5), device = chip::always_on_power_state(0x31);
  controller.report(kControllerState, bytes_of(ControllerState{3, 1}));
  session.run_for(soc::kMillisecond);
  EXPECT_EQ(controller.acknowledged, 1u);
  EXPECT_EQ(pins.get(4 * 5), before);
  EXPECT_TRUE(machine.chip.power_manager.is_on(device));
  controller.report(kControllerState, bytes_of(ControllerState{3, 0}));
  session.run_for(soc::kMillisecond);
  EXPECT_EQ(controller.acknowledged, 2u);
  EXPECT_NE(pins.get(4 * 5), before);
  EXPECT_FALSE(machine.chip.power_manager.is_on(device));
}

TEST_F(SystemController, SetsOutputsForTheHost) {
  controller.keys = {{'gP23', {}}, {'gP26', {}}};
  EXPECT_EQ(controller.connect(), IoStatus::ok);
  // Lets the amplifier's driver release the amplifier's reset. This also sets 'gP23', so it must not happen later.
  session.run_for(soc::kMillisecond);
  const struct {
    SmcOutputPinSetting output;
    u32 key, written;
  } cases[] = {{{0x100, 0, 0}, 'gP23', 0x300'0000}, {{0x001, 1, 0}, 'gP26', 0x300'0001},
               {{0x101, 0, 0}, 'gP23', 0x300'0003}, {{0x002, 0, 0}, 'gP23', 0x300'0003},
               {{0x200, 0, 0}, 'gP23', 0x300'0003}, {{0x000, 2, 0}, 'gP26', 0x300'0001}};
  for (const auto& [output, key, written] : cases) {
    EXPECT_EQ(control.set(kSmcOutputPinSetting, output), IoStatus::ok);
    session.run_for(soc::kMillisecond);
    EXPECT_EQ(Reader(controller.keys[key]).read<u32>(), written) << output.value << ' ' << output.output;
  }
}

// First the queue of requests to the controller is full, and later the controller does not answer a request. Both
// times, the outputs must finally get the requested values. The amplifier's reset ('gP23') is an exception: the host
// sets it, but the amplifier's driver then releases it.
TEST_F(SystemController, HubRepeatsFailedRequestsToSetOutputPins) {
  const auto written = [&](u32 key) { return Reader(controller.keys[key]).read<u32>(); };
  const auto request_output = [&](u32 value, u16 output) {
    EXPECT_EQ(control.set(kSmcOutputPinSetting, SmcOutputPinSetting{value, output, 0}), IoStatus::ok);
  };
  controller.keys = {{'gP23', {}}, {'gP26', {}}};
  for (u32 i = 0; i < 4; ++i) read('ab00', 2);
  session.run_for(soc::kMillisecond);
  request_output(0x000, 0);
  request_output(0x001, 1);
  request_output(0x101, 1);
  request_output(0x002, 1);  // ignored, since 2 is not a valid level
  EXPECT_EQ(controller.connect(), IoStatus::ok);
  session.run_for(2 * soc::kSecond);
  EXPECT_EQ(written('gP23'), 0x300'0003u);
  EXPECT_EQ(written('gP26'), 0x300'0003u);

  controller.lost_requests = 1;
  request_output(0x000, 1);
  session.run_for(2 * soc::kSecond);
  EXPECT_EQ(written('gP26'), 0x300'0000u);
}

// Services of the image read and write the controller's keys through the service "smc". Their requests contain the
// address of a callback function, so this service must refuse requests from other processors.
TEST_F(SystemController, HubDeniesTheHostAccessToTheControllersValues) {
  struct {
    u32 service;
    ServiceOperation operation = ServiceOperation::call;
    u32 code = SMCKeyRequest::kCommand;
    std::array<u8, sizeof(SMCKeyRequest)> request{};
  } const asked{control.id + 1};
  EXPECT_EQ(machine.driver.service("HMXApp").command(kForwardRequest, bytes_of(asked)).status,
            IoStatus::not_permitted);
}

TEST_F(SystemController, RejectsInvalidDescriptorsAndASecondConnection) {
  EXPECT_EQ(control.set(kControllerEnable, u8{1}), IoStatus::error);
  EXPECT_EQ(control.set(kControllerLink, u64{0}), IoStatus::bad_argument);
  ControllerLinkDescriptor nowhere{.transmit = 0x123, .transmit_size = 4096, .interrupt = 0x3FF};
  EXPECT_EQ(control.set(kControllerLink, nowhere), IoStatus::bad_argument);
  nowhere.interrupt = 0x70;
  EXPECT_EQ(control.set(kControllerLink, nowhere), IoStatus::no_mapping);
  EXPECT_EQ(control.set(kControllerEnable, u8{1}), IoStatus::error);
  EXPECT_EQ(controller.connect(), IoStatus::ok);
  EXPECT_EQ(control.set(kControllerLink, ControllerLinkDescriptor{}), IoStatus::error);
}
}  // namespace

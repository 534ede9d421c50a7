// needs: images/sensefw_wx72 images/sensefw_wx73 images/sensefw_wx74 images/sensefw_wx75 images/sensefw_wx76
// Fingers on both kinds of glass, as reported to the host.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "host/sense/machine.h"
#include "host/sense/touches.h"
#include "sense/touch/contacts/contact_report.h"
#include "sense/touch/raw/glass/frame.h"
#include "soc/append.h"

namespace {
using Bytes = host::SensingHost::Bytes;
using Answer = host::SensingHost::Answer;

std::optional<host::Touches> last_touches(const host::SensingHost& host) {
  std::optional<host::Touches> last;
  for (const host::SensingReport& report : host.reports)
    if (const auto touches = host::parse_touches(report)) last = touches;
  return last;
}

struct TouchTest : testing::TestWithParam<const char*> {
  TouchTest() {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kTouch); });
  }
  void expect_touches() {
    if (GetParam() == std::string("sensefw_wx72")) {
      ASSERT_EQ(host::calibrate_touch(host), IoStatus::ok);
    }
    ASSERT_EQ(host.trigger(kTouch), IoStatus::ok);
    machine.session.run_for(1100 * soc::kMillisecond);
    ASSERT_FALSE(host.reports.empty());
  }
  double now() { return static_cast<double>(machine.chip.core.now()) / soc::kSecond; }

  host::SensingMachine machine{GetParam()};
  host::SensingHost& host = machine.host;
};

INSTANTIATE_TEST_SUITE_P(BothKinds, TouchTest,
                         testing::Values("sensefw_wx72", "sensefw_wx73", "sensefw_wx74", "sensefw_wx75"));

TEST_P(TouchTest, FollowsAFinger) {
  expect_touches();
  const double start = now() + 0.2;
  const auto finger_at = [start](double seconds) {  // moves 15 mm per second along both axes
    return soc::Finger{4 + 15 * (seconds - start), 6 + 15 * (seconds - start)};
  };
  machine.touch->scan([&](double seconds) {
    return seconds < start || seconds > start + 0.9 ? std::vector<soc::Finger>{}
                                                    : std::vector{finger_at(seconds)};
  });
  std::vector<ContactPhase> life;
  u32 reports = 0;
  host.on_report = [&](const host::SensingReport& report) {
    const auto touches = host::parse_touches(report);
    if (!touches || touches->contacts.empty()) return;
    ASSERT_EQ(touches->contacts.size(), 1u);
    const auto [id, phase, status, x, y] = touches->contacts[0];
    if (life.empty() || life.back() != phase) life.push_back(phase);
    if (phase != ContactPhase::accepted) return;
    ++reports;
    const soc::Finger finger = finger_at(touches->seconds);
    EXPECT_LT(std::hypot(x - finger.x, y - finger.y), 1.2) << touches->seconds - start;
    EXPECT_LT(now() - touches->seconds, 0.005) << "the host receives each frame at once";
  };
  machine.session.run_for(1500 * soc::kMillisecond);
  using enum ContactPhase;
  EXPECT_EQ(life, (std::vector{just_accepted, accepted, lifted, none}));
  EXPECT_GT(reports, 50u);
}

TEST_P(TouchTest, APalmIsLiftedWhereItWas) {
  expect_touches();
  const double start = now();
  machine.touch->scan([start](double seconds) {
    return seconds < start + 0.3 ? std::vector<soc::Finger>{{11, 15, 60}} : std::vector<soc::Finger>{};
  });
  std::vector<host::Contact> lifted;
  host.on_report = [&](const host::SensingReport& report) {
    const auto touches = host::parse_touches(report);
    if (!touches || touches->contacts.empty()) return;
    if (touches->contacts[0].phase == ContactPhase::lifted) lifted.push_back(touches->contacts[0]);
  };
  machine.session.run_for(500 * soc::kMillisecond);
  ASSERT_EQ(lifted.size(), 1u);
  EXPECT_EQ(lifted[0].status, ContactStatus::large_object);
  EXPECT_NEAR(lifted[0].x, 11, 2);
  EXPECT_NEAR(lifted[0].y, 15, 2);
}

TEST_P(TouchTest, ForwardsRequestsToTheController) {
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(host.get(kTouch, 0xDE).data, machine.touch->description());
  EXPECT_EQ(host.set(kTouch, 0x4C, {1, 2, 3}), (Answer{IoStatus::ok, {}}));
  EXPECT_EQ(machine.touch->set[0x4C], (Bytes{1, 2, 3}));
  EXPECT_NE(host.get(kTouch, 0x9B).status, IoStatus::ok);
  EXPECT_EQ(host.set(kTouch, 0x9B, Bytes(600)).status, IoStatus::bad_argument);
  EXPECT_EQ(host.set(kTouch, 0x70, {9}).status, IoStatus::ok);
  EXPECT_FALSE(machine.touch->set.contains(0x70)) << "there is no such rate";
}

TEST_P(TouchTest, ReportsTouchesBackToTheTouchControllerIfItAsksForThem) {
  constexpr u8 kTouched = 0xA3;
  expect_touches();
  machine.touch->requests_touch_state = true;
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_FALSE(machine.touch->set.contains(kTouched)) << "the glass is at rest";
  machine.touch->scan([](double) { return std::vector<soc::Finger>{{10, 15}}; });
  machine.session.run_for(200 * soc::kMillisecond);
  ASSERT_TRUE(machine.touch->set.contains(kTouched));
  EXPECT_EQ(machine.touch->set[kTouched][0], 1);
}

// If a frame is too long for one request, the host sends it in two.
TEST(RawTouchTest, ReplaysFramesFromTheHost) {
  host::SensingMachine machine("sensefw_wx72");
  host::SensingHost& host = machine.host;
  machine.session.boot();
  machine.session.run_until([&] { return host.devices.contains(kTouch); });
  machine.session.run_for(100 * soc::kMillisecond);
  constexpr u8 kForwarding = 0xAC, kContacts = 2, kRawFrames = 0x20, kCapture = 0xA7, kFrame = 0x91;
  ASSERT_EQ(host.set(kTouch, kForwarding, {kContacts | kRawFrames}).status, IoStatus::ok);
  Bytes frame{kFrame, 7, 0, 2, 1, 2, 3, 4};
  for (const u8 kind : {4, 5}) {
    frame.insert(frame.end(), {8, 0, kind, 48});
    frame.insert(frame.end(), 96, kind);
  }
  const Bytes first(frame.begin(), frame.begin() + 120);
  Bytes rest(frame.begin() + 119, frame.end());
  rest[0] = kFrame;
  host.reports.clear();
  for (const Bytes& part : {first, rest}) EXPECT_EQ(host.set(kTouch, kCapture, part).status, IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  EXPECT_TRUE(std::ranges::any_of(host.reports,
                                  [&](const host::SensingReport& report) { return report.bytes == frame; }));
}

// The controller loses its settings when it restarts.
TEST(RawTouchTest, SetsTheScanModeAgainAfterAReset) {
  host::SensingMachine machine("sensefw_wx72");
  host::SensingHost& host = machine.host;
  machine.session.boot();
  machine.session.run_until([&] { return host.devices.contains(kTouch); });
  constexpr u8 kHold = 0xA8, kScanMode = 0x5A;
  for (const char* const when : {"at first", "after a reset"}) {
    machine.touch->set.clear();
    machine.touch->queue_payload({0x60, 0x10, 0, 0});
    machine.session.run_for(200 * soc::kMillisecond);
    ASSERT_EQ(host.set(kTouch, kHold, {1}).status, IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
    EXPECT_EQ(machine.touch->set[kScanMode], (Bytes{3, 0, 0, 0})) << when;
  }
}

// The controller of the clean glass sends reports with images; the firmware adds the contacts of the same frame.
struct CleanTouchTest : testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(BothGenerations, CleanTouchTest, testing::Values("sensefw_wx73", "sensefw_wx74"));

TEST_P(CleanTouchTest, SendsTouchesTogetherWithTheTouchControllersRawImages) {
  host::SensingMachine machine(GetParam());
  const bool shows_own_image = GetParam() == std::string("sensefw_wx73");
  host::SensingHost& host = machine.host;
  machine.session.boot();
  machine.session.run_until([&] { return host.devices.contains(kTouch); });
  ASSERT_EQ(host.trigger(kTouch), IoStatus::ok);
  machine.session.run_for(1100 * soc::kMillisecond);
  constexpr u8 kForwarding = 0xAC, kImages = 1, kContacts = 2;
  ASSERT_EQ(host.set(kTouch, kForwarding, {kImages | kContacts}).status, IoStatus::ok);
  constexpr u16 kImageSize = 84;
  u32 frames = 0;
  machine.touch->scan([&](double seconds) {
    Bytes report;
    soc::append(report, FrameReportHeader{.report = kImageReport,
                                          .frame_number = 0,
                                          .time = static_cast<u32>(seconds * 1000),
                                          .frame_flags = 0,
                                          .image_setting = 0,
                                          .image_size = kImageSize,
                                          .flags = 0});
    report.resize(report.size() + kImageSize);
    if (++frames % 4 == 0) machine.touch->queue_payload(report);
    return std::vector<soc::Finger>{{10, 15}};
  });
  host.reports.clear();
  machine.session.run_for(400 * soc::kMillisecond);
  u32 joined = 0;
  Bytes last;
  for (const host::SensingReport& report : host.reports) {
    const auto touches = host::parse_touches(report);
    if (!touches || touches->contacts.empty()) continue;
    ++joined;
    last = report.bytes;
    EXPECT_EQ(report.bytes[0], kFrameReport);
    EXPECT_NEAR(touches->contacts[0].x, 10, 1.5);
    const auto image = std::span(report.bytes).subspan(sizeof(FrameReportHeader), kImageSize);
    EXPECT_EQ(std::ranges::any_of(image, [](u8 byte) { return byte != 0; }), shows_own_image);
  }
  ASSERT_GE(joined, 3u);

  constexpr u8 kCapture = 0xA7;
  EXPECT_EQ(host.set(kTouch, kCapture, last).status, IoStatus::ok);
  EXPECT_EQ(machine.touch->set[kCapture].size(), sizeof(FrameReportHeader) + kImageSize)
      << "without contacts";
  last.pop_back();
  EXPECT_EQ(host.set(kTouch, kCapture, last).status, IoStatus::bad_argument);
}

// The clean glass exists in two sizes, which differ in the distance between their nodes. On the large glass, a touch
// that covers a corner counts as a hand even if its signal is only half as strong as a finger's.
TEST_P(CleanTouchTest, RecognisesAPalmOnACornerOfTheLargeGlass) {
  constexpr double kReach = 16, kForce = 0.004;  // force on each square millimetre
  std::vector<soc::Finger> hand;
  for (double x = -2.5; x < kReach; ++x)
    for (double y = -2.5; y < kReach; ++y)
      if (x * x + y * y < kReach * kReach) hand.push_back({x, y, kForce});
  host::SensingMachine machine(GetParam());
  machine.touch->glass.pitch = 5.2;
  machine.session.boot();
  machine.session.run_until([&] { return machine.host.devices.contains(kTouch); });
  ASSERT_EQ(machine.host.trigger(kTouch), IoStatus::ok);
  machine.session.run_for(1100 * soc::kMillisecond);
  machine.touch->scan([&](double) { return hand; });
  machine.session.run_for(300 * soc::kMillisecond);
  const auto touches = last_touches(machine.host);
  ASSERT_TRUE(touches);
  ASSERT_EQ(touches->contacts.size(), 1u);
  EXPECT_EQ(touches->contacts[0].status, ContactStatus::wide);
}

// While there is interference, the controller marks its frames as noisy, and the firmware removes the noise.
struct NoisyTouchTest : testing::Test {
  NoisyTouchTest() {
    machine.session.boot();
    machine.session.run_until([&] { return machine.host.devices.contains(kTouch); });
    EXPECT_EQ(machine.host.trigger(kTouch), IoStatus::ok);
    machine.session.run_for(1100 * soc::kMillisecond);
    machine.touch->glass.interference = {.lines = 30};
  }

  // Returns how many of about 90 reports contain more or fewer contacts than there are fingers.
  auto count_wrong_reports(const std::vector<soc::Finger>& fingers) {
    machine.touch->scan([fingers](double) { return fingers; });
    machine.session.run_for(100 * soc::kMillisecond);
    machine.host.reports.clear();
    machine.session.run_for(1500 * soc::kMillisecond);
    return std::ranges::count_if(machine.host.reports, [&](const host::SensingReport& report) {
      const auto touches = host::parse_touches(report);
      return touches && touches->contacts.size() != fingers.size();
    });
  }

  host::SensingMachine machine{"sensefw_wx73"};
};

TEST_F(NoisyTouchTest, InterferenceNeitherCausesNorHidesTouches) {
  EXPECT_LE(count_wrong_reports({}), 1);
  EXPECT_LE(count_wrong_reports({{10, 15}}), 1);
}

TEST_F(NoisyTouchTest, ALightTouchBesideAFirmOneIsReported) {
  EXPECT_LE(count_wrong_reports({{10, 20, 3}, {12, 6, 0.25}}), 5);
}

// The firmware processes each frame in stages. It skips the stages that the touch mode does not need. While a hand
// covers the glass, it also skips the stages that find fingers, unless the host has selected the touch mode for a test.
TEST_P(CleanTouchTest, TracesTheProcessingStagesOfEachFrame) {
  host::SensingMachine machine(GetParam());
  host::SensingHost& host = machine.host;
  machine.session.boot();
  machine.session.run_until([&] { return host.devices.contains(kTouch); });
  ASSERT_EQ(host.trigger(kTouch), IoStatus::ok);
  machine.session.run_for(1100 * soc::kMillisecond);
  constexpr u8 kTrace = 0x75, kStages = 0x41, kOptions = 0x9A, kMode = 2;
  ASSERT_EQ(host.set(kTouch, kTrace, {kStages}).status, IoStatus::ok);
  const soc::Finger finger{10, 15}, hand{11, 15, 60};
  const struct {
    soc::Finger touch;
    Bytes options;
    u32 stages;
  } cases[] = {{finger, {0, 0, 0, 0}, 0x27F},    {hand, {0, 0, 0, 0}, 0x29},
               {hand, {0, 0, kMode, 3}, 0x27F},  {finger, {0, 0, kMode, 4}, 0x29},
               {finger, {0, 0, kMode, 2}, 0x28}, {finger, {0, 0, kMode, 7}, 0x27F}};
  for (const auto& [touch, options, stages] : cases) {
    SCOPED_TRACE(testing::PrintToString(options) + " at " + std::to_string(touch.force) + " N");
    ASSERT_EQ(host.set(kTouch, kOptions, options).status, IoStatus::ok);
    machine.touch->scan([&](double) { return std::vector{touch}; });
    machine.session.run_for(200 * soc::kMillisecond);
    host.get(kTouch, kTrace);  // any answer also delivers the pending traces
    Bytes last;
    for (const host::SensingReport& report : host.reports)
      if (const auto trace = host::parse_trace(report)) last = trace->data;
    EXPECT_EQ(last, (Bytes{static_cast<u8>(stages), static_cast<u8>(stages >> 8), 0, 0}));
  }

  ASSERT_EQ(host::enable_gestures(host, true), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  host.reports.clear();
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_FALSE(last_touches(host)) << "who listens for gestures hears of nothing else";
}

TEST_P(TouchTest, IsEnabledByDefault) {
  constexpr u8 kValue = 0xB1, kSwitch = 0xF8;
  EXPECT_EQ(host.set(kComm, kValue, {kTouch, kSwitch, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kComm, kValue).data, (Bytes{kTouch, kSwitch, 0, 1, 0, 0, 0}));
}

// Requests for a value that the touch device lacks, or to start the firmware's own device (kComm), are only refused as
// bad arguments in the second generation.
TEST_P(TouchTest, ReadingAnUnknownTouchValueReturnsTheRightErrorCode) {
  constexpr u8 kValue = 0xB1, kNoSwitch = 0xF7;
  const bool is_first = GetParam() < std::string("sensefw_wx74");
  EXPECT_EQ(host.set(kComm, kValue, {kTouch, kNoSwitch, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kComm, kValue).status, is_first ? IoStatus::error : IoStatus::bad_argument);
  EXPECT_EQ(host.trigger(kComm), is_first ? IoStatus::ok : IoStatus::bad_argument);
}

// Only the host can reset the controller.
TEST_P(TouchTest, RequestsAResetOfASilentController) {
  expect_touches();
  machine.touch->is_silent = true;
  host.reports.clear();
  EXPECT_EQ(host.get(kTouch, 0x9B).status, IoStatus::io_error);
  machine.session.run_for(10 * soc::kMillisecond);
  const Bytes request{0xA0, 1, 0xA7, 0};
  EXPECT_TRUE(std::ranges::any_of(host.reports, [&](const host::SensingReport& report) {
    return report.interface == kComm &&
           std::ranges::equal(std::span(report.bytes).first(request.size()), request);
  }));
  EXPECT_EQ(host.get(kTouch, 0x9B).status, IoStatus::no_device) << "until it announces itself again";

  // The firmware counts the reset. The device's statistics consist of two lists, the longer of which comes first. The
  // counter of resets is the first entry of the longer list in the image sensefw_wx72, and of the shorter list in the
  // other images.
  constexpr u8 kStatistics = 0xA0, kHead = 5, kLongerOne = 140;
  const u8 place = GetParam() == std::string("sensefw_wx72") ? 0 : kLongerOne;
  EXPECT_EQ(host.set(kComm, kStatistics, {kTouch, place, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kComm, kStatistics).data.at(kHead), 1);

  machine.touch->is_silent = false;
  machine.session.run_for(500 * soc::kMillisecond);
  EXPECT_NE(host.get(kTouch, 0x9B).status, IoStatus::no_device) << "the host has reset it";
}

// A controller that restarts, is busy or stays silent. The firmware sends `kAsksForReset` to the host when it has given
// up on the controller.
struct TouchControllerTest : TouchTest {
  TouchControllerTest() {
    host.on_report = [&](const host::SensingReport& report) {
      const Bytes kAsksForReset{0xA0, 1, 0xA7, 0};
      const auto& bytes = report.bytes;
      asked_for_resets += report.interface == kComm && bytes.size() >= 4 &&
                          std::equal(kAsksForReset.begin(), kAsksForReset.end(), bytes.begin());
      const auto touches = host::parse_touches(report);
      if (!touches) return;
      for (const auto& contact : touches->contacts) {
        ++contacts;
        lifted += contact.phase == ContactPhase::lifted;
      }
    };
  }
  void hold_finger() {
    machine.touch->scan([](double) { return std::vector<soc::Finger>{{10, 15}}; });
    machine.session.run_for(300 * soc::kMillisecond);
    contacts = lifted = 0;
  }
  void send(u8 type, const Bytes& report) {
    Bytes message{type, 0, static_cast<u8>(report.size()), 0, 0, 0, 0, 0};
    message.insert(message.end(), report.begin(), report.end());
    host.send_packet(0x11, kTouch, 0, message);
  }
  u32 asked_for_resets = 0, contacts = 0, lifted = 0;
};
INSTANTIATE_TEST_SUITE_P(BothKinds, TouchControllerTest, testing::Values("sensefw_wx72", "sensefw_wx74"));

TEST_P(TouchControllerTest, TouchesWorkAgainAfterABriefRestart) {
  expect_touches();
  machine.touch->is_silent = true;
  machine.touch->queue_payload({0x60, 0x10, 0, 0});
  machine.session.run_for(200 * soc::kMillisecond);
  machine.touch->is_silent = false;
  machine.touch->reset(100 * soc::kMillisecond);
  machine.session.run_for(300 * soc::kMillisecond);
  hold_finger();
  machine.session.run_for(300 * soc::kMillisecond);
  EXPECT_GT(contacts, 8u);
}

// The host briefly switches off the link to the controller while the firmware reads the description of the glass.
TEST_P(TouchControllerTest, TouchesWorkIfTheLinkWasOffDuringARestart) {
  constexpr u8 kSetValue = 0xB0, kLinkSwitch = 0xF8;
  expect_touches();
  machine.touch->reset(10 * soc::kMillisecond);
  machine.session.run_for(12 * soc::kMillisecond);
  for (const u8 on : {0, 1}) {
    EXPECT_EQ(host.set(kComm, kSetValue, {kTouch, kLinkSwitch, 0, on, 0, 0, 0}).status, IoStatus::ok);
    machine.session.run_for(100 * soc::kMillisecond);
  }
  machine.session.run_for(300 * soc::kMillisecond);
  hold_finger();
  machine.session.run_for(300 * soc::kMillisecond);
  EXPECT_GT(contacts, 8u);
}

// The firmware acknowledges the controller's reports while the host's requests use the same link.
TEST_P(TouchControllerTest, ReceivesAnAcknowledgementForEachReport) {
  constexpr u32 kRounds = 20, kReports = 5;
  expect_touches();
  machine.touch->acknowledged = 0;
  for (u32 round = 0; round < kRounds; ++round) {
    for (u32 i = 0; i < kReports; ++i) machine.touch->queue_payload({0x12, 1, 2, 3});
    for (u32 i = 0; i < 8; ++i) send(0x80, Bytes(200, 0x4C));
    machine.session.run_for(31 * soc::kMillisecond);
  }
  EXPECT_EQ(machine.touch->acknowledged, kRounds * kReports);
}

// After the host has reset the controller, the host waits for report 0x60, which announces that the controller runs
// again.
TEST_P(TouchControllerTest, IsAnnouncedToTheHostAfterEachReset) {
  expect_touches();
  for (const bool is_silent : {false, true, false}) {
    machine.touch->is_silent = is_silent;  // a silent controller does not send the glass's description
    host.reports.clear();
    machine.touch->reset(100 * soc::kMillisecond);
    machine.session.run_for(300 * soc::kMillisecond);
    const bool is_reported = std::ranges::any_of(host.reports, [](const host::SensingReport& report) {
      return report.interface == kTouch && report.bytes == Bytes{0x60, 0x10, 0, 0};
    });
    EXPECT_EQ(is_reported, !is_silent);
  }
}

TEST_P(TouchControllerTest, TouchesWorkEvenIfItStartsLate) {
  machine.touch->reset(3 * soc::kSecond);
  if (GetParam() == std::string("sensefw_wx72")) {
    ASSERT_EQ(host::calibrate_touch(host), IoStatus::ok);
  }
  ASSERT_EQ(host.trigger(kTouch), IoStatus::ok);
  std::vector<u8> states;
  machine.session.run_for(3500 * soc::kMillisecond);
  for (const host::SensingReport& report : host.reports)
    if (report.interface == kComm && report.bytes[0] == 0xF1 && report.bytes[1] == 1)
      states.push_back(report.bytes[2]);
  EXPECT_EQ(states.back(), 0);
  hold_finger();
  machine.session.run_for(300 * soc::kMillisecond);
  EXPECT_GT(contacts, 8u);
}

// Only the image restarts. The host has reset the controller, but it answers no requests for a second.
TEST_P(TouchControllerTest, TouchesWorkAfterARestartWithASilentController) {
  expect_touches();
  machine.touch->is_silent = true;
  machine.touch->reset(100 * soc::kMillisecond);
  host.reset_connection();
  machine.session.boot();
  ASSERT_TRUE(machine.session.run_until([&] { return host.devices.contains(kTouch); }));
  if (GetParam() == std::string("sensefw_wx72")) {
    ASSERT_EQ(host::calibrate_touch(host), IoStatus::ok);
  }
  ASSERT_EQ(host.trigger(kTouch), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  machine.touch->is_silent = false;
  machine.session.run_for(soc::kSecond);
  hold_finger();
  machine.session.run_for(300 * soc::kMillisecond);
  EXPECT_GT(contacts, 8u);
}

TEST_P(TouchControllerTest, AnswersRequestsAfterATransferThatTookTooLong) {
  constexpr u64 kTimeLimit = 0x3C;
  machine.serial_interface.set(kTimeLimit, 0);  // for one transfer; several in a row can take longer
  expect_touches();
  machine.touch->delay = 25 * soc::kMillisecond;
  host.set(kTouch, 0x4C, {1});
  EXPECT_EQ(host.set(kTouch, 0x4C, {2}).status, IoStatus::ok);
  EXPECT_EQ(machine.touch->set[0x4C], Bytes{2});
}

// The firmware must not mistake a busy link to the touch controller for a broken one.
TEST_P(TouchControllerTest, IsNotResetWhileItsLinkIsBusy) {
  expect_touches();
  hold_finger();
  for (u8 hold = 1; hold < 8; ++hold) {
    send(0x80, {0xA8, u8(hold & 1)});
    for (int i = 0; i < 4; ++i) send(0x81, {0xDE});
    for (int i = 0; i < 4; ++i) send(0x81, {0x4C});
    machine.session.run_for(50 * soc::kMillisecond);
  }
  EXPECT_EQ(asked_for_resets, 0u);
  EXPECT_EQ(host.set(kTouch, 0x4C, {1, 2, 3}).status, IoStatus::ok);
}

TEST_P(TouchControllerTest, ReceivesAllSettingsSentInARow) {
  expect_touches();
  send(0x80, {0x71, 3});
  send(0x80, {0xA8, 1});
  send(0x80, {0x70, 11});
  send(0x80, {0x9D, 2, 0, 0, 0, 0, 0, 0, 0});
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(host.get(kTouch, 0x71).data, Bytes{3});
  EXPECT_EQ(host.get(kTouch, 0x70).data, Bytes{11});
  EXPECT_EQ(host.get(kTouch, 0x9D).data[0], 2);
}

// The host sleeps while a finger rests on the glass; threads that wait for the host must not stop the firmware.
TEST_P(TouchControllerTest, KeepsWorkingWhileTheHostSleeps) {
  expect_touches();
  hold_finger();
  host.sleep_for(25 * soc::kSecond);
  machine.session.run_for(24 * soc::kSecond);
  machine.touch->is_silent = true;
  send(0x81, {0x4C});  // reports about the finger fill the buffer, so there is no space for the answer
  machine.session.run_for(500 * soc::kMillisecond);
  machine.touch->is_silent = false;
  machine.session.run_for(1500 * soc::kMillisecond);
  EXPECT_EQ(asked_for_resets, 1u);
  EXPECT_EQ(host.get(kComm, 0xD1).data, Bytes(5));
}

// The buffer cannot hold all reports that are created while the host sleeps. The host needs only the final state. Some
// controllers send no more frames three seconds after the finger has left.
TEST_P(TouchTest, ReportsALiftedFingerToAHostThatSlept) {
  expect_touches();
  for (const double duration : {12, 7}) {
    SCOPED_TRACE(duration);
    const double leaves = now() + duration;
    machine.touch->scan([=](double seconds) {
      return seconds < leaves ? std::vector<soc::Finger>{{10, 15}} : std::vector<soc::Finger>{};
    });
    machine.session.run_for(300 * soc::kMillisecond);
    host.sleep_for(13 * soc::kSecond);
    machine.session.run_for(14 * soc::kSecond);
    const auto last = last_touches(host);
    ASSERT_TRUE(last);
    EXPECT_TRUE(last->contacts.empty());
  }
}

struct CleanTouchControllerTest : TouchControllerTest {};
INSTANTIATE_TEST_SUITE_P(SecondKind, CleanTouchControllerTest, testing::Values("sensefw_wx74"));

// The host changes the mode and stops the recording while the firmware still reads the description of the glass.
TEST_P(CleanTouchControllerTest, ReturnsToTheUsualModeWhenRecordingStopsDuringRestart) {
  constexpr u8 kMode = 0xBF, kCapture = 0xA7, kStop = 0;
  expect_touches();
  const Bytes usual = host.get(kTouch, kMode).data;
  machine.touch->reset(10 * soc::kMillisecond);
  machine.session.run_for(13 * soc::kMillisecond);
  send(0x80, {kMode, 0x9C, 0x70, 9, 0, 0x9D, 1, 9, 0});
  send(0x80, {kCapture, kStop});
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(host.get(kTouch, kMode).data, usual);
}

TEST_P(CleanTouchControllerTest, RecordingCanStartAgainAfterARestart) {
  constexpr u8 kCapture = 0xA7, kStart = 1;
  for (const char* const start : {"first start", "after a restart"}) {
    SCOPED_TRACE(start);
    expect_touches();
    EXPECT_EQ(host.set(kTouch, kCapture, {kStart}).status, IoStatus::ok);
    EXPECT_EQ(host.set(kTouch, kCapture, {kStart}).status, IoStatus::error) << "it is already recording";
    machine.touch->reset(10 * soc::kMillisecond);
    machine.session.run_for(100 * soc::kMillisecond);
  }
}

// The host may request the touch state while the firmware is updating it for a new frame.
TEST_P(CleanTouchControllerTest, NeverSendsAPartlyUpdatedTouchState) {
  constexpr u8 kCapture = 0xA7, kStop = 0, kStreamWithState = 2, kState = 2, kFingerFlag = 0x10;
  // The firmware processes a frame within these microseconds after the controller has scanned the glass.
  constexpr soc::Time kEarliest = 500, kLatest = 700, kStep = 4;
  expect_touches();
  bool has_scanned = false;
  machine.touch->scan([&](double) {
    has_scanned = true;
    return std::vector<soc::Finger>{{10, 15}};
  });
  for (soc::Time delay = kEarliest; delay < kLatest; delay += kStep) {
    machine.session.run_for(100 * soc::kMillisecond);
    host.reports.clear();
    has_scanned = false;
    ASSERT_TRUE(machine.session.run_until([&] { return has_scanned; }));
    machine.session.run_for(delay * soc::kMicrosecond);
    send(0x80, {kCapture, kStreamWithState});
    machine.session.run_for(10 * soc::kMillisecond);
    const auto record = host::touch_record<9>(host.reports, kState);
    ASSERT_TRUE(record) << delay;
    EXPECT_EQ(record->contacts.flags, kFingerFlag) << delay;
    ASSERT_EQ(host.set(kTouch, kCapture, {kStop}).status, IoStatus::ok);
  }
}

// If a replayed report cannot reach the controller, the answer contains the reason. All other capture requests that
// fail are answered with `error`.
TEST_P(CleanTouchControllerTest, HostReceivesTheReasonWhyAReplayFailed) {
  constexpr u8 kCapture = 0xA7, kStart = 1;
  expect_touches();
  const Bytes frame_report = [] {
    Bytes report;
    soc::append(report, FrameReportHeader{.report = kFrameReport,
                                          .frame_number = 0,
                                          .time = 0,
                                          .frame_flags = 0,
                                          .image_setting = 0,
                                          .flags = 0});
    return report;
  }();
  machine.touch->is_silent = true;
  EXPECT_EQ(host.set(kTouch, kCapture, {kImageReport}).status, IoStatus::io_error);
  EXPECT_EQ(host.set(kTouch, kCapture, frame_report).status, IoStatus::no_device);
  EXPECT_EQ(host.set(kTouch, kCapture, {kStart}).status, IoStatus::error);
}

struct RawTouchControllerTest : TouchControllerTest {};
INSTANTIATE_TEST_SUITE_P(FirstKind, RawTouchControllerTest, testing::Values("sensefw_wx72"));

// Together, the controller's reports are too long for a single transfer to the firmware.
TEST_P(RawTouchControllerTest, TouchesAreDetectedAfterTooManyReportsCameAtOnce) {
  expect_touches();
  for (const u32 reports : {9u, 60u}) {
    host.reports.clear();
    for (u32 i = 0; i < reports; ++i) machine.touch->queue_payload(Bytes(480, 0x12));
    machine.session.run_for(100 * soc::kMillisecond);
    const auto told = std::ranges::count_if(host.reports, [](const host::SensingReport& report) {
      return report.interface == kTouch && report.bytes == Bytes(480, 0x12);
    });
    EXPECT_EQ(told, reports == 9 ? 9 : 0) << "or it is lost";
    hold_finger();
    machine.session.run_for(300 * soc::kMillisecond);
    EXPECT_GT(contacts, 8u) << reports;
  }
}

TEST_P(RawTouchControllerTest, CountsIncompletePackets) {
  constexpr u8 kLinkCounters = 0x64;
  constexpr std::size_t kIncompletePackets = 34 * sizeof(u32);
  const auto count = [&] {
    return host::value_at<u32>(host.get(kComm, kLinkCounters).data, kIncompletePackets);
  };
  expect_touches();
  EXPECT_EQ(count(), 0u);
  machine.touch->cuts_packets = true;
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_GT(count(), 3u);
}

// When the host expects a hand on the glass, the controller scans in another way, which changes the values at rest.
TEST_P(RawTouchControllerTest, RecalibratesWhenTheHostChangesTheScanMode) {
  constexpr u8 kTrace = 0x75, kCover = 0x46, kHold = 0xA8;
  expect_touches();
  ASSERT_EQ(host.set(kTouch, kTrace, {kCover}).status, IoStatus::ok);
  ASSERT_EQ(host.set(kTouch, kHold, {1}).status, IoStatus::ok);
  machine.session.run_for(200 * soc::kMillisecond);
  host.get(kTouch, kTrace);  // any answer also delivers the pending traces
  EXPECT_TRUE(std::ranges::any_of(host.reports, [](const host::SensingReport& report) {
    const auto trace = host::parse_trace(report);
    return trace && trace->id == kCover && trace->data[1] == 1;
  }));
}

TEST_P(RawTouchControllerTest, ContinuesToReportAFingerWhenSettingsChange) {
  expect_touches();
  hold_finger();
  ASSERT_EQ(host.set(kTouch, 0xAC, {2}).status, IoStatus::ok);
  machine.session.run_for(400 * soc::kMillisecond);
  EXPECT_GT(contacts, 10u);
  EXPECT_EQ(lifted, 0u);
}

// While the hand rested on the glass, the baseline has partly adapted to it.
TEST_P(RawTouchControllerTest, TracksAFingerAfterAHandLeavesTheGlass) {
  expect_touches();
  for (const double gap : {0.05, 0.3, 0.8, 1.5}) {
    SCOPED_TRACE(gap);
    const double leaves = now() + 2;
    machine.touch->scan([=](double seconds) -> std::vector<soc::Finger> {
      if (seconds < leaves) return {{11, 15, 60}};
      if (seconds < leaves + gap) return {};
      return {{10, 15}};
    });
    machine.session.run_for(static_cast<soc::Time>((2 + gap + 0.3) * soc::kSecond));
    contacts = lifted = 0;
    machine.session.run_for(4 * soc::kSecond);
    EXPECT_GT(contacts, 100u);
    EXPECT_EQ(lifted, 0u);
    machine.touch->scan([](double) { return std::vector<soc::Finger>{}; });
    machine.session.run_for(4 * soc::kSecond);
  }
}

// After the first palm, the firmware measures the untouched glass again. It must not take the second one for that.
TEST_P(RawTouchControllerTest, DetectsAReturningPalmUntilItIsLifted) {
  expect_touches();
  const double leaves = now() + 1;
  machine.touch->scan([=](double seconds) {
    return seconds < leaves || seconds > leaves + 0.3 ? std::vector<soc::Finger>{{11, 15, 60}}
                                                      : std::vector<soc::Finger>{};
  });
  machine.session.run_for(1500 * soc::kMillisecond);
  contacts = lifted = 0;
  machine.session.run_for(2 * soc::kSecond);
  EXPECT_GT(contacts, 100u);
  EXPECT_EQ(lifted, 0u);
}

// Loads tables for the firmware's model of the glass. The controller measures two values for each node of the glass:
// the signal and the reference. The model calculates how much of them comes from the glass itself and not from a touch.
// With these tables, warmth changes signal and reference equally, while a finger changes the signal by only 80 % of the
// change in the reference.
void load_glass_model(host::SensingMachine& machine) {
  constexpr u32 kNodes = 48, kState = 2 * kNodes + 1;
  const auto diagonal = [](u32 rows, u32 columns, float value) {
    std::vector<float> table(rows * columns);
    for (u32 i = 0; i < kNodes; ++i) table[i * columns + i] = value;
    return table;
  };
  std::vector<float> response(2 * kNodes);
  std::fill_n(response.begin(), kNodes, 0.8f);
  const std::pair<const char*, std::vector<float>> tables[] = {
      {"const-tulvo-k-matrix-glass-sff", diagonal(kState, kNodes, 0.5f)},
      {"const-tulvo-b-matrix-glass-sff", diagonal(kState, kState, 0.5f)},
      {"const-tulvo-h-matrix-glass-sff", diagonal(kNodes, kNodes, 1)},
      {"const-tulvo-m-matrix-glass-sff", diagonal(kNodes, kState, 0)},
      {"tulvo-ssm-poly-glass-sff", response},
      {"tulvo-ssm-ext-poly-glass-sff", std::vector<float>(2 * kNodes)},
      {"tulvo-drift-ratio-glass-sff", std::vector<float>(kNodes, 1)}};
  for (const auto& [name, table] : tables) {
    constexpr u8 kTransfer = 0x95, kWithoutNotification = 3;
    Bytes content{0, kTouch};
    soc::append(content, machine.host.devices.at(kTouch).properties.at(name));
    for (const float value : table) soc::append(content, value);
    const host::Buffer buffer = machine.session.memory.allocate(content.size());
    std::memcpy(buffer.bytes.data(), content.data(), content.size());
    Bytes transfer{kWithoutNotification, 0, 0};
    soc::append(transfer, buffer.address);
    soc::append(transfer, static_cast<u32>(content.size()));
    EXPECT_EQ(machine.host.set(kComm, kTransfer, transfer).status, IoStatus::ok) << name;
    machine.session.memory.release(buffer);
  }
}

TEST_P(RawTouchControllerTest, DistinguishesAFingerFromWarmingGlass) {
  load_glass_model(machine);
  expect_touches();
  hold_finger();
  machine.session.run_for(soc::kSecond);
  EXPECT_GT(contacts, 50u);
  EXPECT_EQ(lifted, 0u) << "the model takes the finger for a part of the glass";
  machine.touch->scan([](double) { return std::vector<soc::Finger>{}; });
  machine.session.run_for(300 * soc::kMillisecond);
  contacts = 0;
  const double start = now();
  machine.touch->scan([&, start](double seconds) {
    machine.touch->warmth = std::min(250 * (seconds - start), 100.0);
    return std::vector<soc::Finger>{};
  });
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(contacts, 0u);
}

// Common-mode noise affects some nodes more than others. The host sends the nodes' shares after the controller has
// announced itself.
TEST_P(RawTouchControllerTest, RemovesNoiseAccordingToTheHostsCalibration) {
  constexpr u8 kForwarding = 0xAC, kImages = 1, kCapture = 0xA7, kSetValue = 0xB0, kLinkSwitch = 0xF8;
  constexpr u8 kChannels = 2, kPositions = 4, kForces = 5;
  constexpr u32 kNoise = 200, kReportedPositions = sizeof(FrameReportHeader) + 144;
  constexpr u32 kOneTenth = 3277, kHalf = 16384;  // shares of the nodes with even and with odd numbers
  std::array<u32, 232> calibration{0x0001'41D4};
  std::fill_n(&calibration[3], 24, kOneTenth | kHalf << 16);
  calibration.back() = ~std::accumulate(calibration.begin(), calibration.end(), u32{0});
  Bytes bytes;
  soc::append(bytes, calibration);
  expect_touches();
  EXPECT_EQ(host.set_property(kTouch, "cal-MtDX", bytes), IoStatus::ok);
  EXPECT_EQ(host.set(kTouch, kForwarding, {kImages}).status, IoStatus::ok);
  EXPECT_EQ(host.set(kComm, kSetValue, {kTouch, kLinkSwitch, 0, 0, 0, 0, 0}).status, IoStatus::ok);
  Bytes report;
  host.on_report = [&](const host::SensingReport& sent) {
    if (sent.interface == kTouch) report = sent.bytes;
  };
  for (const u32 noise : {0u, 0u, 0u, 0u, 0u, 0u, 0u, 0u, kNoise}) {  // the first frames become the baseline
    Bytes frame;
    const u32 time = static_cast<u32>(now() * 1000);
    soc::append(frame, RawFrameHeader{.number = 0, .flags = 0, .images = 3, .time = time});
    for (const u8 kind : {kPositions, kForces, kChannels}) {
      const u8 count = kind == kChannels ? 12 : 48;
      soc::append(frame, RawImageHeader{.kind = kind, .count = count});
      for (u32 i = 0; i < count; ++i)
        soc::append(frame, static_cast<s16>(2000 + (kind == kPositions ? noise / (i % 2 ? 2 : 10) : 0)));
    }
    ASSERT_EQ(host.set(kTouch, kCapture, frame).status, IoStatus::ok);
    machine.session.run_for(20 * soc::kMillisecond);
  }
  for (u32 i = 0; i < 48; ++i)
    EXPECT_NEAR(host::value_at<s16>(report, kReportedPositions + i * sizeof(s16)), 0, 5) << i;
}

// The host restores the state before a recorded frame, and then replays the frame. The model measures how long the glass
// is pressed, from the restored state's time to that of the frame.
TEST_P(RawTouchControllerTest, AReplayedPressLastsAsLongAsTheRecordedOne) {
  constexpr u8 kCapture = 0xA7, kDump = 2, kWrite = 0x54, kSetValue = 0xB0, kLinkSwitch = 0xF8;
  constexpr u8 kContacts = 5, kContactsKind = 18, kPress = 8, kPressKind = 3;
  constexpr u8 kTime = offsetof(TouchTiming, time), kPressedFor = 48;
  constexpr u32 kRecordedAt = 5000, kInterval = 17, kPressedBefore = 1000;
  const auto restore = [&](u8 blob, u8 kind, u8 offset, const auto&... values) {
    Bytes request{kWrite, 0, kind, blob, offset, 0};
    (soc::append(request, values), ...);
    EXPECT_EQ(host.set(kTouch, kCapture, request).status, IoStatus::ok);
  };
  load_glass_model(machine);
  expect_touches();
  ASSERT_EQ(host.set(kComm, kSetValue, {kTouch, kLinkSwitch, 0, 0, 0, 0, 0}).status, IoStatus::ok);
  restore(kContacts, kContactsKind, kTime, kRecordedAt);
  const std::array<float, 11> high_gain_and_changes{1, 400, 400, 400, 400, 400, 1, 1, 1, 1, 1};
  restore(kPress, kPressKind, 0, high_gain_and_changes, u32{1}, kPressedBefore);
  Bytes frame;
  soc::append(frame, RawFrameHeader{.number = 0, .flags = 0, .images = 2, .time = kRecordedAt + kInterval});
  for (const u8 kind : {4, 5}) {
    soc::append(frame, RawImageHeader{.kind = kind, .count = 48});
    frame.resize(frame.size() + 48 * sizeof(s16));
  }
  ASSERT_EQ(host.set(kTouch, kCapture, frame).status, IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  ASSERT_EQ(host.set(kTouch, kCapture, {kDump}).status, IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  host.get(kTouch, kCapture);  // any answer also delivers the pending pieces
  machine.session.run_for(50 * soc::kMillisecond);
  u32 pressed_for = 0;
  for (const host::SensingReport& report : host.reports)
    if (const auto piece = host::parse_trace(report); piece && piece->id == kPress)
      pressed_for = host::value_at<u32>(piece->data, sizeof(u16) + kPressedFor);
  EXPECT_EQ(pressed_for, kPressedBefore + kInterval);
}

TEST_P(RawTouchControllerTest, TracesThePressureGainOnlyWhileTheModelEstimatesIt) {
  constexpr u8 kTrace = 0x75, kPressureGain = 0x44, kProcessing = 0x90, kUsual = 3, kWithoutModel = 8;
  load_glass_model(machine);
  expect_touches();
  ASSERT_EQ(host.set(kTouch, kTrace, {kPressureGain}).status, IoStatus::ok);
  for (const u8 options : {kUsual, kWithoutModel}) {
    ASSERT_EQ(host.set(kTouch, kProcessing, {options}).status, IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
    host.get(kTouch, kTrace);  // any answer also delivers the pending traces
    host.reports.clear();
    machine.session.run_for(200 * soc::kMillisecond);
    host.get(kTouch, kTrace);
    const bool has_traces = std::ranges::any_of(host.reports, [](const host::SensingReport& report) {
      const auto trace = host::parse_trace(report);
      return trace && trace->id == kPressureGain;
    });
    EXPECT_EQ(has_traces, options == kUsual);
  }
}

TEST_P(RawTouchControllerTest, RecordingCanStartWithUnchangedDefaultSettings) {
  constexpr u8 kCapture = 0xA7, kScanMode = 0x5A, kSelect = 0x5C, kSwitch = 0x5B;
  machine.session.run_for(100 * soc::kMillisecond);
  machine.touch->set.clear();
  machine.touch->written.clear();
  ASSERT_EQ(host.set(kTouch, kCapture, {1}).status, IoStatus::ok);
  EXPECT_EQ(machine.touch->set[kScanMode], (Bytes{0x41, 0, 0, 0})) << "contacts, captured";
  EXPECT_EQ(machine.touch->written, (Bytes{kSelect, kSwitch, kScanMode, kSelect, kSwitch}))
      << "the mode changes once, while the controller is switched off";
  ASSERT_EQ(host.set(kTouch, 0x42, {1}).status, IoStatus::ok);
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(machine.touch->set[kScanMode], (Bytes{0x41, 0, 0, 0})) << "another setting has changed";
  ASSERT_EQ(host.set(kTouch, kCapture, {0}).status, IoStatus::ok);
  EXPECT_EQ(machine.touch->set[kScanMode], (Bytes{1, 0, 0, 0}));
}

// When the host requests the capture, the touch thread has not applied the changed setting yet.
TEST_P(RawTouchControllerTest, RecordingCanStartRightAfterASettingChanged) {
  constexpr u8 kHold = 0xA8, kCapture = 0xA7, kScanMode = 0x5A;
  expect_touches();
  send(0x80, {kHold, 1});
  send(0x80, {kCapture, 1});
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(machine.touch->set[kScanMode], (Bytes{0x43, 0, 0, 0}))
      << "contacts, a hand is expected, captured";
}

// To process recorded frames again, the host needs the touch mode in which they were captured, even if it is the
// default one.
TEST_P(RawTouchControllerTest, RecordingsContainTheTouchModeEvenIfItIsTheDefault) {
  constexpr u8 kCapture = 0xA7, kStream = 3, kOption = 0x71, kModeBlob = 6;
  expect_touches();
  ASSERT_EQ(host.set(kTouch, kCapture, {kStream}).status, IoStatus::ok);
  ASSERT_EQ(host.set(kTouch, kOption, host.get(kTouch, kOption).data).status, IoStatus::ok);
  machine.session.run_for(50 * soc::kMillisecond);
  host.get(kTouch, kOption);  // any answer also delivers the pending traces
  EXPECT_TRUE(std::ranges::any_of(host.reports, [](const host::SensingReport& report) {
    const auto trace = host::parse_trace(report);
    return trace && trace->id == kModeBlob;
  }));
}

// When the controller restarts, the firmware resets only those bytes of the mode's record that it uses. The others keep
// what the host has written.
TEST_P(RawTouchControllerTest, ControllerRestartPreservesSettingsUnusedByTheFirmware) {
  constexpr u8 kCapture = 0xA7, kDump = 2, kWriteStateBlob = 0x54, kModeBlob = 6, kKind = 1;
  const Bytes usual{0x9D, 1, 9, 0, 0x9D, 1, 9, 0, 1, 0};
  expect_touches();
  Bytes request{kWriteStateBlob, 0, kKind, kModeBlob, 0, 0};
  request.insert(request.end(), usual.size(), 3);
  request.insert(request.end(), {7, 8});
  ASSERT_EQ(host.set(kTouch, kCapture, request).status, IoStatus::ok);
  machine.touch->reset(100 * soc::kMillisecond);
  machine.session.run_for(300 * soc::kMillisecond);
  ASSERT_EQ(host.set(kTouch, kCapture, {kDump}).status, IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  Bytes mode;
  for (const host::SensingReport& report : host.reports)
    if (const auto trace = host::parse_trace(report); trace && trace->id == kModeBlob) mode = trace->data;
  Bytes wanted{0, 0};  // the trace begins with the offset of its data in the mode record
  wanted.insert(wanted.end(), usual.begin(), usual.end());
  wanted.insert(wanted.end(), {7, 8});
  EXPECT_EQ(mode, wanted);
}

// The host requests a recording, which begins with the firmware's own state. Before the firmware has sent this state,
// the host sends a recorded frame to replay.
TEST_P(RawTouchControllerTest, ReplaysAFrameThatArrivesWhileARecordingStarts) {
  constexpr u8 kCapture = 0xA7, kStreamWithState = 2, kStateBlob = 5;
  const Bytes frame{0x91, 7, 0, 0, 1, 2, 3, 4};
  expect_touches();
  Bytes request{kCapture};
  request.insert(request.end(), frame.begin(), frame.end());
  host.reports.clear();
  send(0x80, {kCapture, kStreamWithState});
  send(0x80, request);
  machine.session.run_for(100 * soc::kMillisecond);
  const auto has_report = [&](auto is_wanted) { return std::ranges::any_of(host.reports, is_wanted); };
  EXPECT_TRUE(has_report([&](const host::SensingReport& report) { return report.bytes == frame; }));
  EXPECT_TRUE(has_report([&](const host::SensingReport& report) {
    const auto trace = host::parse_trace(report);
    return trace && trace->id == kStateBlob;
  }));
}

// For a test, the host can replace the measured images by its own. If the controller's restart did not end this
// replacement, the host's images would continue to hide all touches.
TEST_P(RawTouchControllerTest, ControllerRestartDiscardsTouchImagesInjectedByTheHost) {
  constexpr u8 kTestImages = 0x2A, kSelect = 0xF9, kSelectedData = 0x9F, kPattern = 1;
  expect_touches();
  ASSERT_EQ(host.set(kTouch, kTestImages, {1}).status, IoStatus::ok);
  ASSERT_EQ(host.set(kTouch, kSelect, {kPattern}).status, IoStatus::ok);
  machine.touch->reset(100 * soc::kMillisecond);
  machine.session.run_for(300 * soc::kMillisecond);
  EXPECT_EQ(host.get(kTouch, kTestImages).data, Bytes{0});
  EXPECT_EQ(host.get(kTouch, kSelectedData).status, IoStatus::ok) << "gains, not the pattern";
  hold_finger();
  machine.session.run_for(300 * soc::kMillisecond);
  EXPECT_GT(contacts, 8u);
}

TEST_P(RawTouchControllerTest, BaselineMeasurementFailsIfTheControllerDoesNotAnswer) {
  expect_touches();
  EXPECT_EQ(host.set(kTouch, 0xA0, {0}).status, IoStatus::ok);
  machine.touch->is_silent = true;
  EXPECT_EQ(host.set(kTouch, 0xA0, {0}).status, IoStatus::io_error);
}

// The host writes the firmware's state back after reading it, and touches continue as before.
TEST_P(TouchTest, TouchesContinueAfterTheHostRestoresASavedState) {
  expect_touches();
  machine.touch->scan([](double) { return std::vector<soc::Finger>{{10, 15}}; });
  machine.session.run_for(300 * soc::kMillisecond);
  host.reports.clear();
  constexpr u8 kCapture = 0xA7, kStreamWithState = 2, kWrite = 0x54;
  ASSERT_EQ(host.set(kTouch, kCapture, {kStreamWithState}).status, IoStatus::ok);
  machine.session.run_for(200 * soc::kMillisecond);
  const bool is_raw = GetParam() == std::string("sensefw_wx72");
  const u8 blob = is_raw ? 5 : 2;
  const auto finger = [&]() -> std::optional<TouchTrack> {
    const auto raw = host::touch_record<10>(host.reports, blob);
    const auto clean = host::touch_record<9>(host.reports, blob);
    if (is_raw) return raw ? std::optional(raw->contacts.tracks[1]) : std::nullopt;
    return clean ? std::optional(clean->contacts.tracks[1]) : std::nullopt;
  }();
  ASSERT_TRUE(finger);
  EXPECT_NEAR(finger->position.x, 1000, 150);
  EXPECT_GT(finger->frames, 10u);
  std::vector<Bytes> pieces;
  for (const host::SensingReport& report : host.reports)
    if (report.interface == kTouch && report.bytes[0] == kWrite && report.bytes[3] == blob)
      pieces.push_back(report.bytes);
  ASSERT_GT(pieces.size(), 4u);
  for (Bytes& piece : pieces) {
    if (piece.size() > 260) piece.resize(260);  // requests are shorter than reports
    EXPECT_EQ(host.set(kTouch, kCapture, piece).status, IoStatus::ok);
  }
  host.reports.clear();
  machine.session.run_for(200 * soc::kMillisecond);
  u32 touches = 0;
  for (const host::SensingReport& report : host.reports)
    if (const auto seen = host::parse_touches(report); seen && !seen->contacts.empty()) {
      ++touches;
      EXPECT_NEAR(seen->contacts[0].x, 10, 1.5);
    }
  EXPECT_GT(touches, 8u);
}

// Sends frames with any content and length, and writes random bytes into the firmware's stored state.
TEST_P(TouchTest, SurvivesRandomFramesAndState) {
  expect_touches();
  std::mt19937 random(5);
  const bool is_raw = GetParam() == std::string("sensefw_wx72");
  constexpr u8 kCapture = 0xA7, kWrite = 0x54;
  for (u32 i = 0; i < 400; ++i) {
    Bytes payload(4 + random() % (i % 3 ? 196 : 250));
    for (u8& byte : payload) byte = static_cast<u8>(random());
    if (i % 3) payload.resize(198);
    constexpr u8 kFrames[] = {0x91, 0x90, 0x43, 0x45, 0x12};
    payload[0] = kFrames[i % std::size(kFrames)];
    payload[3] = static_cast<u8>(random() % 4);
    machine.touch->queue_payload(payload);
    if (i % 8 == 0) {
      Bytes state{kWrite,
                  0,
                  u8{0x12},
                  is_raw ? u8{5} : u8{2},
                  static_cast<u8>(random()),
                  static_cast<u8>(random() % 9)};
      for (u32 j = 0; j < 200; ++j) state.push_back(static_cast<u8>(random()));
      host.set(kTouch, kCapture, state);
    }
    machine.session.run_for(20 * soc::kMillisecond);
  }
  ASSERT_EQ(host.set(kTouch, kCapture, {0}).status, IoStatus::ok) << "begin anew";
  machine.touch->scan([](double) { return std::vector<soc::Finger>{{10, 15}}; });
  machine.session.run_for(500 * soc::kMillisecond);
  EXPECT_EQ(host.get(kTouch, 0xD9).status, IoStatus::ok) << "it is alive";
}

struct GestureTest : TouchTest {
  void count_gestures() {
    host.on_report = [this](const host::SensingReport& report) {
      gesture_count += host::parse_gesture(report).has_value();
    };
  }
  u32 gesture_count = 0;
};
INSTANTIATE_TEST_SUITE_P(FirstKind, GestureTest, testing::Values("sensefw_wx72"));

TEST_P(GestureTest, GesturesWakeTheDisplay) {
  expect_touches();
  ASSERT_EQ(host::enable_gestures(host, true), IoStatus::ok);
  machine.session.run_for(200 * soc::kMillisecond);
  std::vector<host::TouchGesture> gestures;
  host.on_report = [&](const host::SensingReport& report) {
    if (const auto gesture = host::parse_gesture(report)) gestures.push_back(*gesture);
  };
  const auto touch = [&](soc::Finger from, soc::Finger to, double duration) {
    const double start = now();
    machine.touch->scan([=](double seconds) {
      const double way = (seconds - start) / duration;
      return way > 1
                 ? std::vector<soc::Finger>{}
                 : std::vector<soc::Finger>{{from.x + (to.x - from.x) * way, from.y + (to.y - from.y) * way}};
    });
    machine.session.run_for(static_cast<soc::Time>((duration + 0.3) * soc::kSecond));
  };
  touch({11, 15}, {11, 15}, 0.1);
  touch({11, 7}, {11, 25}, 0.25);
  touch({11, 15}, {11, 15}, 0.6);
  using enum host::TouchGesture::Kind;
  ASSERT_EQ(gestures.size(), 3u);
  EXPECT_EQ(gestures[0].kind, tap);
  EXPECT_NEAR(gestures[0].y, 15, 1);
  EXPECT_EQ(gestures[1].kind, swipe);
  EXPECT_EQ(gestures[1].direction, 0) << "down";
  EXPECT_EQ(gestures[2].kind, hold);
}

// On its way up, the finger rests for a moment and goes back a little.
TEST_P(GestureTest, ASwipeThatHesitatesKeepsItsDirection) {
  constexpr u8 kUp = 1;
  expect_touches();
  ASSERT_EQ(host::enable_gestures(host, true), IoStatus::ok);
  machine.session.run_for(200 * soc::kMillisecond);
  std::vector<u8> directions;
  host.on_report = [&](const host::SensingReport& report) {
    if (const auto gesture = host::parse_gesture(report)) directions.push_back(gesture->direction);
  };
  const double start = now();
  machine.touch->scan([=](double seconds) {
    constexpr double kSpeed = 100, kPause = 0.2, kBack = 0.5;  // in millimetres and seconds
    const double time = seconds - start, way = time < 0.08 ? time : std::max(0.08, time - kPause);
    const double back = time > 0.15 ? kBack : 0;
    return way > 0.2 ? std::vector<soc::Finger>{} : std::vector<soc::Finger>{{11, 25 - kSpeed * way + back}};
  });
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(directions, std::vector{kUp});
}

// The host puts the display to sleep because a palm covers it. From then on, it only listens for gestures.
TEST_P(GestureTest, HostLearnsThatThePalmOnTheDisplayIsGone) {
  expect_touches();
  machine.touch->scan([](double) { return std::vector<soc::Finger>{{11, 15, 60}}; });
  machine.session.run_for(150 * soc::kMillisecond);
  ASSERT_EQ(host::enable_gestures(host, true), IoStatus::ok);
  machine.session.run_for(150 * soc::kMillisecond);
  const auto phase = [&] { return last_touches(host)->contacts.at(0).phase; };
  EXPECT_EQ(phase(), ContactPhase::accepted);
  machine.touch->scan([](double) { return std::vector<soc::Finger>{}; });
  machine.session.run_for(150 * soc::kMillisecond);
  EXPECT_EQ(phase(), ContactPhase::lifted);
}

// While something touches the glass, the host puts the display to sleep. When it is lifted, the display must not wake.
TEST_P(GestureTest, TouchesFromBeforeTheDisplaySleptMakeNoGestures) {
  expect_touches();
  count_gestures();
  for (const double force : {1, 60}) {  // of a finger and of a palm
    SCOPED_TRACE(force);
    const double lifted = now() + 0.5;
    machine.touch->scan([=](double seconds) {  // the force falls by half in 20 ms
      const double left = force * std::exp2((lifted - std::max(seconds, lifted)) / 0.02);
      return left < 0.05 ? std::vector<soc::Finger>{} : std::vector<soc::Finger>{{11, 15, left}};
    });
    machine.session.run_for(300 * soc::kMillisecond);
    ASSERT_EQ(host::enable_gestures(host, true), IoStatus::ok);
    machine.session.run_for(soc::kSecond);
    EXPECT_EQ(gesture_count, 0u);
    ASSERT_EQ(host::enable_gestures(host, false), IoStatus::ok);
    machine.session.run_for(200 * soc::kMillisecond);
  }
}

TEST_P(GestureTest, SettingsDoNotTurnAnOldTouchIntoAGesture) {
  constexpr u8 kHold = 0xA8;
  expect_touches();
  count_gestures();
  const double lifted = now() + 0.5;
  machine.touch->scan([=](double seconds) {
    return seconds < lifted ? std::vector<soc::Finger>{{11, 15}} : std::vector<soc::Finger>{};
  });
  machine.session.run_for(200 * soc::kMillisecond);
  ASSERT_EQ(host::enable_gestures(host, true), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  ASSERT_EQ(host.set(kTouch, kHold, {0}).status, IoStatus::ok);
  machine.session.run_for(500 * soc::kMillisecond);
  EXPECT_EQ(gesture_count, 0u);
}

struct ForwardedTouches : testing::Test {
  ForwardedTouches() {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kTouch); });
    EXPECT_EQ(host.trigger(kTouch), IoStatus::ok);
    machine.session.run_for(1300 * soc::kMillisecond);
  }

  host::SensingMachine machine{"sensefw_wx76"};
  host::SensingHost& host = machine.host;
};

TEST_F(ForwardedTouches, FollowAFinger) {
  const double start = static_cast<double>(machine.chip.now()) / soc::kSecond + 0.1;
  const auto finger_at = [start](double seconds) { return soc::Finger{4 + 30 * (seconds - start), 15}; };
  machine.touch->scan([&](double seconds) {
    return seconds < start || seconds > start + 0.3 ? std::vector<soc::Finger>{}
                                                    : std::vector{finger_at(seconds)};
  });
  std::vector<ContactPhase> life;
  host.on_report = [&](const host::SensingReport& report) {
    const auto touches = host::parse_touches(report);
    if (!touches) return;
    const bool is_touched = !touches->contacts.empty();
    const ContactPhase phase = is_touched ? touches->contacts[0].phase : ContactPhase::none;
    if (life.empty() || life.back() != phase) life.push_back(phase);
    if (phase != ContactPhase::accepted) return;
    EXPECT_NEAR(touches->contacts[0].x, finger_at(touches->seconds).x, 0.1);
    EXPECT_NEAR(touches->contacts[0].y, 15, 0.1);
  };
  machine.session.run_for(600 * soc::kMillisecond);
  using enum ContactPhase;
  EXPECT_EQ(life, (std::vector{just_accepted, accepted, lifted, none}));
}

TEST_F(ForwardedTouches, ReachTheHostAsTheControllerSentThem) {
  std::vector<Bytes> sent, received;
  for (const u8 report : {0x43, 0x45, 0x54, 0x60, 0x91}) {
    sent.emplace_back(198, report);
    machine.touch->queue_payload(sent.back());
  }
  host.on_report = [&](const host::SensingReport& report) {
    if (report.interface == kTouch) received.push_back(report.bytes);
  };
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(received, sent);
}

// The controller reports contacts only while there are some, so it does not repeat that the last finger was lifted.
TEST_F(ForwardedTouches, ReportALiftedFingerToAHostThatSlept) {
  host.sleep_for(8 * soc::kSecond);
  machine.touch->scan([](double) { return std::vector<soc::Finger>{{10, 15}}; });
  machine.session.run_for(5 * soc::kSecond);
  machine.touch->scan([](double) { return std::vector<soc::Finger>{}; });
  machine.session.run_for(4 * soc::kSecond);
  const auto last = last_touches(host);
  ASSERT_TRUE(last);
  EXPECT_TRUE(last->contacts.empty());
}

// The controller can only store a few reports while the host has switched off the link to it.
TEST_F(ForwardedTouches, ReportAFingerThatWasLiftedWhileTheLinkWasOff) {
  const auto switch_link = [&](u8 on) {
    constexpr u8 kSetDeviceValue = 0xB0, kLinkSwitch = 0xF8;
    EXPECT_EQ(host.set(kComm, kSetDeviceValue, {kTouch, kLinkSwitch, 0, on, 0, 0, 0}).status, IoStatus::ok);
  };
  switch_link(0);
  machine.touch->scan([](double) { return std::vector<soc::Finger>{{10, 15}}; });
  machine.session.run_for(soc::kSecond);
  machine.touch->scan([](double) { return std::vector<soc::Finger>{}; });
  machine.session.run_for(4 * soc::kSecond);
  switch_link(1);
  machine.session.run_for(100 * soc::kMillisecond);
  const auto last = last_touches(host);
  ASSERT_TRUE(last);
  EXPECT_TRUE(last->contacts.empty());
}
}  // namespace

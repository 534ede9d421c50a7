// needs: images/hubfw
// The always-on image's services and endpoints, as the host uses them.
#include <gtest/gtest.h>

#include <random>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/text.h"
#include "tests/hub/framework/wrist.h"

namespace {
constexpr u32 kVersion = 20, kKeepAwake = 44, kEndpointList = 227;
constexpr u32 kEcho = 0, kWakeHostAfterDelay = 33, kForwardRequest = 39;

constexpr u32 kHistory = 65536;

struct Booted : host::HubMachine {
  explicit Booted(std::string_view image) : HubMachine(image) {
    session.image.patches().set('aclH', kHistory);
    session.boot();
  }
};

struct Hub : testing::Test {
  explicit Hub(std::string_view image = "hubfw") : machine(image) {}

  Booted machine;
  host::Session& session = machine.session;
  host::HubDriver& driver = machine.driver;
  host::HubService& application = driver.service("HMXApp");
};

// The image opens its endpoints one at a time, in a fixed order.
TEST_F(Hub, OpensItsEndpointsInOrder) {
  struct Opening {
    u32 endpoint;
    u64 memory;
    bool operator==(const Opening&) const = default;
  };
  constexpr u32 kDefault = 32768;
  const std::vector<Opening> expected = {
      {54, kDefault}, {53, kDefault}, {52, kDefault}, {48, kDefault}, {47, kDefault},
      {51, kDefault}, {45, kDefault}, {44, kDefault}, {39, kDefault}, {57, 122880},
      {56, 49152},    {55, 49152},    {37, 475136},   {36, 245760},   {33, kDefault + kHistory},
      {49, kDefault}, {43, kDefault}, {42, kDefault}, {41, kDefault}, {38, kDefault},
      {50, kDefault}, {40, kDefault}, {35, kDefault}, {34, kDefault}, {46, kDefault},
      {32, kDefault},
  };
  std::vector<Opening> openings;
  for (const auto& [time, from_host, endpoint, message] : session.mailbox.transcript) {
    const LinkWord word{message};
    if (endpoint < 32 || from_host) continue;
    if (word.command == kLinkRequestMemory)
      openings.push_back({endpoint, word.ring_size * LinkWord::kBytesPerSizeUnit});
    if (word.command == kLinkRingFromOwner) {
      EXPECT_EQ(openings.back().endpoint, endpoint);
    }
  }
  EXPECT_EQ(openings, expected);
  EXPECT_EQ(driver.open_link_count(), expected.size());
}

struct HubStart : testing::Test {
  host::HubMachine machine;
  host::Session& session = machine.session;
};

TEST_F(HubStart, LogsWhichEndpointTheHostHasNotStarted) {
  constexpr u32 kCompass = 49;
  session.management.starts = [](u32 endpoint) { return endpoint != kCompass; };
  session.start();
  session.run_for(2 * soc::kSecond);
  EXPECT_FALSE(session.is_up());
  EXPECT_TRUE(session.syslog.has_line("waiting for endpoint enable, _routing=31"));
  session.management.start(kCompass);
  EXPECT_TRUE(session.run_until(session.is_up, 2 * soc::kSecond));
}

TEST_F(HubStart, AnnouncesItsServicesToAHostThatSlept) {
  constexpr u32 kAudioLink = 37;
  session.start();
  ASSERT_TRUE(session.run_until([&] { return machine.driver.link(kAudioLink).is_open(); }, soc::kSecond));
  machine.driver.stop();
  ASSERT_TRUE(session.run_until(session.is_up, soc::kSecond));
  machine.driver.start();
  session.run_for(soc::kMillisecond);
  for (const char* const service : {"als", "bev-audio", "compass"})
    EXPECT_TRUE(machine.driver.has_service(service)) << service;
}

// The loader may request a history whose size is no multiple of a page, or is too large for the message in which the
// image requests the memory from the host.
TEST(AccelerationHistory, CanHaveAnyRequestedSize) {
  for (const u32 wanted : {1000u, ~0u}) {
    host::HubMachine machine;
    machine.session.image.patches().set('aclH', wanted);
    machine.session.boot();
    host::HubService& accelerometer = machine.driver.service("accel");
    EXPECT_EQ(accelerometer.set(kReportInterval, u32{10'000}), IoStatus::ok);
    machine.session.run_for(soc::kSecond);
    EXPECT_GE(accelerometer.reports.size(), 90u) << wanted;
  }
}

TEST_F(Hub, ReturnsTheRightErrorForEachInvalidRequest) {
  struct Unknown {
    u32 service = 1, operation = 0, key = 0;
  } unknown;
  const u32 one = 1, two = 2, three = 3;
  const struct {
    const char* what;
    IoStatus expected, status;
  } cases[] = {
      {"a number as text", IoStatus::bad_argument, application.set(kKeepAwake, u64{1})},
      {"an unknown state", IoStatus::bad_argument, application.set(kKeepAwake, three)},
      {"a state that cannot be set", IoStatus::unsupported, application.set(kKeepAwake, two)},
      {"a key alone", IoStatus::bad_argument, application.set(kKeepAwake, std::span<const std::byte>())},
      {"an unknown key", IoStatus::unsupported, application.get(9999).status},
      {"an unknown command", IoStatus::unsupported, application.command(9999).status},
      {"no time", IoStatus::bad_argument, application.command(kWakeHostAfterDelay).status},
      {"a missing service", IoStatus::no_device,
       application.command(kForwardRequest, bytes_of(unknown)).status},
      {"a valid state", IoStatus::ok, application.set(kKeepAwake, one)},
  };
  for (const auto& [what, expected, status] : cases) EXPECT_EQ(status, expected) << what;
  EXPECT_TRUE(
      host::text_of(application.get(kVersion).data).ends_with("Client: hubfw\nModules:\n    hubfw\n\n"));
}

TEST_F(Hub, StaysAwakeWhileItsHostRequestsIt) {
  const auto sleeps = [this] {
    EXPECT_TRUE(session.refresh_reports());
    return session.io_reports.channel("KQSlpCnt").value().elements.at(0).value;
  };
  const auto sleeps_in_a_second = [&] {
    const u64 before = sleeps();
    session.run_for(soc::kSecond);
    return sleeps() - before;
  };
  EXPECT_GT(sleeps_in_a_second(), 0u);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(application.set(kKeepAwake, u32{1}), IoStatus::ok);
  EXPECT_EQ(sleeps_in_a_second(), 0u);
  EXPECT_EQ(application.set(kKeepAwake, u32{0}), IoStatus::ok);
  EXPECT_GT(sleeps_in_a_second(), 0u);
}

std::vector<std::byte> random_bytes(std::mt19937& random, u64 size) {
  std::vector<std::byte> bytes(size);
  for (std::byte& byte : bytes) byte = std::byte(random());
  return bytes;
}

// Sends more commands than the rings can hold, so that both sides wrap around and wait for each other.
TEST_F(Hub, AnswersAllCommandsOfAHostThatDoesNotWait) {
  std::mt19937 random{1};
  std::map<u16, std::vector<std::byte>> sent;
  for (u32 i = 0; i < 1000; ++i) {
    const auto text = random_bytes(random, random() % 228);
    sent[application.send(kEcho, text)] = text;
    if (random() % 20 == 0) session.run_for(random() % 100 * soc::kMicrosecond);
  }
  session.run_until([&] { return application.answers.size() == sent.size(); });
  for (const auto& [tag, text] : sent) EXPECT_EQ(application.answers[tag].data, text) << tag;
}

// Data that does not fit into a packet is transferred through the host's memory.
TEST_F(Hub, SupportsLongDataAndLongAnswers) {
  std::mt19937 random{1};
  for (const u32 size : {1, 228, 4096, 50'000}) {
    const auto text = random_bytes(random, size);
    EXPECT_EQ(application.command(kEcho, text, size).data, text);
  }
  // The simulated host throws an exception if the image reports more written bytes than there was room for.
  EXPECT_TRUE(application.command(kEcho, random_bytes(random, 100), 0).data.empty());
  const auto endpoints = application.command(10, bytes_of(kEndpointList), 8192).data;
  EXPECT_EQ(endpoints.size(), 32u * 48);
}

TEST_F(Hub, AnswersCommandsWhateverVersionTheirHeadersContain) {
  const TransportHeader transport;
  const u32 unused = 0;
  for (const u8 version : {0, 1, 3, 4}) {
    HubPacketHeader command;
    command.size = sizeof unused;
    command.version = PacketVersion{version};
    command.kind = static_cast<u8>(PacketCategory::command) << 4;
    command.type = kEcho;
    command.sequence = 1000 + version;
    EXPECT_EQ(driver.link(32).send(std::array{bytes_of(transport), bytes_of(command), bytes_of(unused)}, 0),
              RingStatus::written);
    session.run_for(soc::kMillisecond);
    EXPECT_TRUE(application.answers.contains(command.sequence)) << +version;
  }
}

TEST_F(Hub, SurvivesRandomMessages) {
  std::mt19937 random{1};
  host::LinkEndpoint& link = driver.link(32);
  for (u32 i = 0; i < 2000; ++i) {
    std::vector<std::byte> message(1 + random() % 100);
    for (std::byte& byte : message) byte = std::byte(random() % 4 ? 0 : random());
    message[0] = std::byte(TransportHeader::kVersion);
    const PayloadPart parts[] = {message};
    while (link.send(parts, random() % 4) != RingStatus::written) session.run_for(soc::kMicrosecond);
  }
  session.run_for(soc::kMillisecond);
  EXPECT_EQ(host::text_of(application.command(kEcho, std::as_bytes(std::span("hello"))).data), "hello");
}

TEST_F(Hub, WakesTheHostToDeliverAnUrgentReport) {
  application.command(kWakeHostAfterDelay, bytes_of(u32{1}));
  driver.stop();
  bool is_called = false;
  session.mailbox.on_traffic = [&](const host::MailboxTransfer& traffic) {
    const LinkWord word{traffic.word};
    if (traffic.endpoint == 32 && !traffic.from_host && word.command == kLinkNotifyClient) is_called = true;
  };
  session.run_for(900 * soc::kMillisecond);
  EXPECT_FALSE(is_called);
  session.run_for(200 * soc::kMillisecond);
  EXPECT_TRUE(is_called);
  EXPECT_TRUE(application.reports.empty());
  driver.start();
  EXPECT_TRUE(session.run_until([&] { return !application.reports.empty(); }));
  EXPECT_EQ(host::text_of(std::span(application.reports.at(0).data).subspan(1)), "scheduled wake");
}

struct SimulatedAccelerometer : Hub {
  SimulatedAccelerometer() : Hub("tests/hub/framework/wrist") {}

  static u16 number_of(const host::HubReport& report) {
    return Reader(report.data).read<HMX_motion_sample>().number;
  }

  void set_acceleration(double x, double y, double z) {
    const s32 acceleration[] = {to_q16(x), to_q16(y), to_q16(z)};
    EXPECT_EQ(accelerometer.command(kSetAcceleration, bytes_of(acceleration)).status, IoStatus::ok);
    session.run_for(250 * soc::kMillisecond);
  }
  std::vector<int> orientations() const {
    std::vector<int> codes;
    for (const auto& report : orientation.reports) codes.push_back(std::to_integer<int>(report.data.at(0)));
    return codes;
  }

  host::HubService& accelerometer = driver.service("accel");
  host::HubService& orientation = driver.service("simple_orientation");
};

TEST_F(SimulatedAccelerometer, ReportsChangesOfItsOrientation) {
  set_acceleration(0, 0, 1);
  set_acceleration(0.1, 0, 0.9);
  set_acceleration(-1, 0.2, 0.1);
  set_acceleration(0, 1, 0);
  set_acceleration(1, 0, 0);
  set_acceleration(0, 0, -1);
  EXPECT_EQ(orientations(), (std::vector<int>{kPositiveZ, kNegativeX, kNoAxis, kPositiveX, kNegativeZ}));
}

TEST_F(SimulatedAccelerometer, ReportsItsOrientationWhenTheHostWakes) {
  set_acceleration(0, 0, 1);
  driver.stop();
  set_acceleration(1, 0, 0);
  orientation.reports.clear();
  driver.start();
  set_acceleration(1, 0, 0);
  EXPECT_EQ(orientations(), std::vector<int>{kPositiveX});
}

TEST_F(SimulatedAccelerometer, SamplesArriveCompletelyAndOnTime) {
  constexpr u32 kInterval = 1000;
  EXPECT_EQ(accelerometer.set(kReportInterval, kInterval), IoStatus::ok);
  accelerometer.reports.clear();
  session.run_for(soc::kSecond);
  const auto& reports = accelerometer.reports;
  ASSERT_NEAR(static_cast<double>(reports.size()), 1000, 1);
  for (u64 i = 1; i < reports.size(); ++i) {
    ASSERT_EQ(number_of(reports[i]), static_cast<u16>(number_of(reports[i - 1]) + 1));
    ASSERT_NEAR(static_cast<double>(reports[i].time - reports[i - 1].time), kInterval, 2);
  }
}

TEST_F(SimulatedAccelerometer, TakesOneSampleForEachPulseOnItsInputPin) {
  session.run_for(soc::kSecond);
  accelerometer.reports.clear();
  EXPECT_EQ(accelerometer.set(kReportInterval, u32{0}), IoStatus::ok);
  for (int i = 0; i < 3; ++i) {
    for (const bool level : {true, false}) {
      machine.board.pins.drive(kTapPin, level);
      session.run_for(soc::kMillisecond);
    }
  }
  EXPECT_EQ(accelerometer.reports.size(), 3u);
}

// The application service calls the accelerometer's service, which calls the application service before it answers.
// They run on different run loops.
TEST_F(SimulatedAccelerometer, CallbackToAWaitingServiceDoesNotDeadlock) {
  constexpr u32 kCall = 2;
  const u32 request[] = {accelerometer.id, kCall, kCallApplication, 12345};
  const auto answer = application.command(kForwardRequest, bytes_of(request));
  EXPECT_EQ(answer.status, IoStatus::ok);
  EXPECT_EQ(Reader(answer.data).read<u32>(), 12345u);
}

// Samples first wait in the image's memory. When that memory is nearly full, they move to the host's memory.
TEST_F(SimulatedAccelerometer, KeepsSamplesForASleepingHost) {
  constexpr u32 kInterval = 10'000, kSamples = 400;
  EXPECT_EQ(accelerometer.set(kKeepSamples, u32{1}), IoStatus::ok);
  EXPECT_EQ(accelerometer.set(kReportInterval, kInterval), IoStatus::ok);
  driver.stop();
  session.run_for(soc::kMillisecond);
  accelerometer.reports.clear();
  session.run_for(kSamples * u64{kInterval} * soc::kMicrosecond);
  driver.start();
  session.run_for(soc::kMillisecond);
  const auto& reports = accelerometer.reports;
  ASSERT_GE(reports.size(), kSamples);
  for (u64 i = 1; i < reports.size(); ++i)
    ASSERT_EQ(number_of(reports[i]), static_cast<u16>(number_of(reports[i - 1]) + 1));
}

// After waking, the host may not read the full ring for a while. Urgent samples from the host's sleep then wait in the
// image's memory, and new samples wait behind them.
TEST_F(SimulatedAccelerometer, DeliversAllUrgentSamplesInOrderToASlowHost) {
  const auto& services = driver.services();
  const auto place =
      std::ranges::find(services, accelerometer.id, [](const auto& entry) { return entry.second.id; });
  host::LinkEndpoint& link = driver.link(place->first.first);
  EXPECT_EQ(accelerometer.set(kWakeForSamples, u32{1}), IoStatus::ok);
  EXPECT_EQ(accelerometer.set(kReportInterval, u32{1000}), IoStatus::ok);
  link.enable_reading(false);
  session.run_for(300 * soc::kMillisecond);  // until the ring is full
  driver.stop();
  session.run_for(soc::kMillisecond);
  // No sample may be lost from now on, because the host sleeps, and the image keeps urgent samples until it wakes.
  const u64 start = machine.chip.now() / soc::kMicrosecond;
  session.run_for(40 * soc::kMillisecond);
  driver.start();
  session.run_for(40 * soc::kMillisecond);
  link.enable_reading(true);
  session.run_for(100 * soc::kMillisecond);

  auto& reports = accelerometer.reports;
  std::erase_if(reports, [=](const host::HubReport& report) { return report.time < start; });
  ASSERT_NEAR(static_cast<double>(reports.size()), 180, 2);
  for (u64 i = 1; i < reports.size(); ++i)
    ASSERT_EQ(number_of(reports[i]), static_cast<u16>(number_of(reports[i - 1]) + 1)) << i;
}

TEST_F(SimulatedAccelerometer, SendsSamplesOnlyWhileItsHostIsAwake) {
  const auto count = [&] {
    accelerometer.reports.clear();
    session.run_for(soc::kSecond);
    return accelerometer.reports.size();
  };
  EXPECT_EQ(count(), 10u);
  driver.stop();
  EXPECT_EQ(count(), 0u);
  driver.start();
  EXPECT_EQ(count(), 10u);
}

TEST_F(Hub, AnswersCommandsSentJustBeforeTheHostStops) {
  constexpr u32 kQuestion = 7;
  for (int round = 0; round < 3; ++round) {
    const u16 tag = application.send(kEcho, bytes_of(kQuestion));
    driver.stop();
    if (round) driver.start();
    session.run_for(10 * soc::kMillisecond);
    ASSERT_TRUE(application.answers.contains(tag)) << round;
    EXPECT_EQ(Reader(application.answers[tag].data).read<u32>(), kQuestion);
    driver.start();
    EXPECT_EQ(application.command(kEcho, bytes_of(kQuestion)).status, IoStatus::ok);
  }
}
}  // namespace

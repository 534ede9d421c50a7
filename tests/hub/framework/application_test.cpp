// needs: images/hubfw
// Requests of the host that concern the always-on image as a whole.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/text.h"
#include "hub/application/protocol.h"
#include "hub/framework/services/protocol.h"

namespace {
struct Booted : host::HubMachine {
  Booted() { session.boot(); }
};

struct Application : testing::Test {
  template <typename... Values>
  IoStatus command(u32 code, const Values&... values) {
    host::HubMessageData data;
    (data.insert(data.end(), bytes_of(values).begin(), bytes_of(values).end()), ...);
    return application.command(code, data).status;
  }
  u64 sleeps() {
    EXPECT_TRUE(session.refresh_reports());
    return session.io_reports.channel("KQSlpCnt").value().elements.at(0).value;
  }
  bool sleeps_in_a_second() {
    const u64 before = sleeps();
    session.run_for(soc::kSecond);
    return sleeps() - before > 1;
  }
  std::string stops_with(soc::Time max_latency) {
    EXPECT_TRUE(session.run_until_stopped(max_latency));
    return session.describe_stop();
  }

  Booted machine;
  host::Session& session = machine.session;
  host::HubService& application = machine.driver.service("HMXApp");
};

TEST_F(Application, MeasuresTheClockOfTheCore) {
  constexpr double kSimulatedClock = 1e9;
  const u64 clock = Reader(application.command(kMeasureClock).data).read<u64>();
  EXPECT_NEAR(static_cast<double>(clock), kSimulatedClock, kSimulatedClock / 1000);
}

TEST_F(Application, RefusesInvalidRequests) {
  constexpr u32 kNobody = 12345;
  const u32 record[3] = {kNobody}, own_record[3] = {application.id};
  const struct {
    const char* what;
    IoStatus expected, status;
  } cases[] = {
      {"a level below 3", IoStatus::bad_argument, application.set(kLogLevels, u16{0x0502})},
      {"less while asleep", IoStatus::ok, application.set(kLogLevels, u16{0x0703})},
      {"more while asleep", IoStatus::bad_argument, application.set(kLogLevels, u16{0x0405})},
      {"a threshold beyond the log", IoStatus::error, application.set(kLogThreshold, u32{1 << 20})},
      {"data for nobody", IoStatus::no_device, application.set(kForwardDataToService, record)},
      {"a record for nobody", IoStatus::no_device, application.set(kForwardRecordsToServices, record)},
      {"a record for itself", IoStatus::not_privileged,
       application.set(kForwardRecordsToServices, own_record)},
      {"a state of no radio", IoStatus{0xE00002F0}, application.get(kRadioState).status},
      {"the power of another core", IoStatus::bad_argument,
       application.set(kCorePower, std::array<u32, 2>{2, 1})},
      {"a long hold", IoStatus::bad_argument, command(kKeepDramPowered, u32{0}, u32{12})},
      {"a question about a question", IoStatus::not_privileged,
       command(kForwardRequest, application.id, ServiceOperation::call, u32{kForwardRequest}, own_record)},
      {"load for nobody", IoStatus::not_found, command(kStartCpuLoad, u32{1000}, u32{10}, u32{0}, "nobody")},
  };
  for (const auto& [what, expected, status] : cases) EXPECT_EQ(status, expected) << what;
}

// The host can send any command code, including those that are meant for messages of other processors.
TEST_F(Application, ServicesSurviveUnexpectedCommands) {
  constexpr u32 kServices = 46, kFirstPeerMessage = 256, kLastPeerMessage = 290;
  for (u32 service = 0; service < kServices; ++service)
    for (u32 code = kFirstPeerMessage; code < kLastPeerMessage; ++code)
      ignore(command(kForwardRequest, application.id + service, ServiceOperation::call, code,
                     std::array<u32, 16>{}));
  EXPECT_EQ(command(kEcho), IoStatus::ok);
}

TEST_F(Application, CoreStaysAwakeUntilAllRequestsAreWithdrawn) {
  const auto set_power = [&](u32 on) { return application.set(kCorePower, std::array<u32, 2>{1, on}); };
  EXPECT_EQ(set_power(0), IoStatus::ok);
  EXPECT_TRUE(sleeps_in_a_second());
  for (int i = 0; i < 2; ++i) EXPECT_EQ(set_power(1), IoStatus::ok);
  EXPECT_EQ(set_power(0), IoStatus::ok);
  EXPECT_FALSE(sleeps_in_a_second());
  EXPECT_EQ(set_power(0), IoStatus::ok);
  EXPECT_TRUE(sleeps_in_a_second());
}

TEST_F(Application, SetsAndReadsPins) {
  constexpr u8 kPin = 20, kWakePin = 99;
  const auto level = [&](u8 pin) {
    return Reader(application.command(kReadPin, bytes_of(pin)).data).read<u8>();
  };
  for (const u8 high : {1, 0}) {
    const u8 request[] = {kPin, high};
    const auto answer = application.command(kDrivePin, bytes_of(request));
    Reader times(answer.data);
    const u64 before = times.read<u64>();
    EXPECT_LE(times.read<u64>() - before, 2u);
    EXPECT_EQ(level(kPin), high);
  }
  EXPECT_EQ(command(kHoldWakeLine, u32{1}), IoStatus::ok);
  EXPECT_TRUE(machine.board.pins.level(kWakePin));
  EXPECT_EQ(Reader(application.get(kWakePinMask).data).read<u32>(), 1u);
}

// If only the image restarts, the pins keep their levels.
TEST_F(Application, ReleasesTheWakeLineAfterARestart) {
  constexpr u32 kWakePin = 99;
  EXPECT_EQ(command(kHoldWakeLine, u32{1}), IoStatus::ok);
  machine.restart();
  ASSERT_TRUE(session.run_until(session.is_up));
  EXPECT_FALSE(machine.board.pins.level(kWakePin));
}

// While the host sleeps, "accel" stores reports, but "gyro" does not. The host has started each endpoint once.
TEST_F(Application, CountsReplaysOnlyOfEndpointsThatStoreReports) {
  const auto list = application.command(kGetProperty, bytes_of(kEndpointList), 8192);
  std::map<std::string, u32> replays;
  for (Reader endpoints(list.data); endpoints.remaining();) {
    const auto endpoint = endpoints.read<EndpointInfo>();
    replays[host::text_of(endpoint.name)] = endpoint.replays;
  }
  EXPECT_EQ(replays["accel"], 1u);
  EXPECT_EQ(replays["gyro"], 0u);
}

// The host's memory for the answer may contain old data, so the answer must show where it ends.
TEST_F(Application, TerminatesAnswersInTheHostsMemory) {
  const auto answer = [&](u32 key, u32 size) {
    const host::Buffer request = session.memory.allocate(sizeof key), reply = session.memory.allocate(size);
    request.at<u32>() = key;
    std::ranges::fill(reply.bytes, std::byte{'?'});
    const CommandBuffers buffers{0, reply.address, request.address, size, sizeof key};
    const PacketHeaders headers({.category = PacketCategory::command_with_buffers, .type = kGetProperty},
                                sizeof buffers, 0, 0, PacketVersion::hub);
    EXPECT_EQ(machine.driver.link(32).send(std::array{headers.bytes(), bytes_of(buffers)}, 0),
              RingStatus::written);
    session.run_for(soc::kMillisecond);
    return std::string(reinterpret_cast<const char*>(reply.bytes.data()), size);
  };
  EXPECT_EQ(answer(kVersion, 8), std::string("Kessa: ", 8));
  EXPECT_EQ(answer(kVersion, 200).c_str(), host::text_of(application.get(kVersion).data));
  EXPECT_EQ(answer(kEndpointList, 4096).find('?'), std::string::npos);
}

TEST_F(Application, GeneratesTheRequestedProcessorLoad) {
  const auto busy = [&] {
    const soc::Time before = machine.chip.core.busy();
    session.run_for(soc::kSecond);
    return static_cast<double>(machine.chip.core.busy() - before) / soc::kSecond;
  };
  const double idle = busy();
  EXPECT_EQ(command(kStartCpuLoad, u32{10'000}, u32{2'000}, u32{0}, "HMXApp"), IoStatus::ok);
  EXPECT_NEAR(busy() - idle, 0.2, 0.01);
  EXPECT_EQ(command(kStartCpuLoad, u32{0}, u32{0}, u32{0}), IoStatus::ok);
  EXPECT_NEAR(busy(), idle, 0.01);
}

// During these built-in tests, the run loops may be blocked, so each test gets time to end.
TEST_F(Application, WorksAfterItsBuiltInTests) {
  EXPECT_EQ(command(kRunPulseMonitorTest), IoStatus::ok);
  session.run_for(2 * soc::kSecond);
  EXPECT_EQ(command(kKeepDramPowered, u32{1}, u32{1}), IoStatus::ok);
  for (const u32 stress : {7, 0}) {
    EXPECT_EQ(command(kSelectLoadTests, stress), IoStatus::ok);
    session.run_for(3 * soc::kSecond);
  }
  EXPECT_EQ(application.set(kWatchdogsOff, u32{1}), IoStatus::ok);
  EXPECT_EQ(application.set(kWatchdogsOff, u32{0}), IoStatus::ok);
  EXPECT_EQ(command(kEcho), IoStatus::ok);
}

// The command kRunPulseMonitorTest disables the watchdogs for a second. Afterwards, it must not enable watchdogs that
// the host has switched off.
TEST_F(Application, KeepsWatchdogsOffUntilTheHostEnablesThem) {
  machine.chip.core.busy_limit = soc::kSecond;
  EXPECT_EQ(application.set(kWatchdogsOff, u32{1}), IoStatus::ok);
  EXPECT_EQ(command(kRunPulseMonitorTest), IoStatus::ok);
  session.run_for(2 * soc::kSecond);
  EXPECT_EQ(command(kStartCpuLoad, u32{1'000'000}, u32{250'000}, u32{0}, "accel"), IoStatus::ok);
  session.run_for(2 * soc::kSecond);
  EXPECT_EQ(application.set(kWatchdogsOff, u32{0}), IoStatus::ok);
  EXPECT_NE(stops_with(2 * soc::kSecond).find("No pulse"), std::string::npos);
}

TEST_F(Application, CanStopTheImageAfterADelay) {
  EXPECT_EQ(command(kStopImageAfterDelay, u32{1}), IoStatus::ok);
  EXPECT_NE(stops_with(2 * soc::kSecond).find("scheduled panic"), std::string::npos);
}
TEST_F(Application, StopsTheImageWithTheHostsErrorText) {
  application.send(kStopImage, std::as_bytes(std::span("enough")));
  EXPECT_NE(stops_with(soc::kSecond).find("user panic: enough"), std::string::npos);
}
}  // namespace

#include "hub/sensors/base/sensor.h"

#include "hub/framework/patches.h"
#include "hub/framework/services/table.h"
#include "hub/native/sensors.h"
#include "hub/sensors/base/component_check.h"
#include "hub/sensors/systick.h"

namespace {
class FakeSensor final : public FakeChip<FervonSensor> {
 public:
  constexpr FakeSensor() : FakeChip(controller_) {}

  void systemReady(RunLoop& main) override {
    ignore(initReporting("accel"));
    FervonSensor::systemReady(main);
    set_warm_up_time(30'000);
  }
  RegisterList getRegisterList() override {
    static constexpr u16 kAddresses[] = {1, 5};
    return {kAddresses, 1};
  }
  void measure(u64 time) override {
    if (is_dead) return;
    if (shouldEmit(time)) controller->deliverReport({kSensorData, time, sample_counter(), 1}, false, 0);
    component_check->sampleSeen(time);
  }

  bool is_dead = false;

 private:
  ControllerWithClientStorage<SensorController, 3> controller_{*this};
};
constinit FakeSensor sensor;

// Records the sensor's notifications.
struct Listener final : HMXService {
  void handleNotification(const Notification& notification) override {
    if (notification.source == sensor.record)
      received.emplace_back(notification.code, notification.as<u32>());
  }
  std::vector<std::pair<u64, u32>> received;
} listener;

// A service that requests samples.
struct Service {
  Service() { EXPECT_EQ(HMX_service_register_data_callback(sensor.record, take, this, this), IoStatus::ok); }
  ~Service() {
    HMX_main_runloop.call([this] {
      sensor.controller->remove(this);
      EXPECT_EQ(sensor.updateReportState(), IoStatus::ok);
    });
    EXPECT_EQ(HMX_service_unregister_data_callback(sensor.record, take, this, this), IoStatus::ok);
  }
  static void take(void* self, const HMX_report& report) {
    static_cast<Service*>(self)->times.push_back(report.header.time);
  }
  template <typename T>
  IoStatus set(u32 key, const T& value) {
    return set_property(sensor.record, key, value, this);
  }
  std::vector<u64> times;
};

struct Sensor : testing::Test {
  Sensor() {
    native_start_services();
    native_reports.clear();
  }
  static u32 get(u32 key) { return get_property(sensor.record, key); }
  static IoStatus set(u32 key, u32 value) { return set_property(sensor.record, key, value, sensor.endpoint); }
};

TEST_F(Sensor, RunsAtTheFastestRequestedRate) {
  Service first, second;
  struct {
    u32 first, second, interval;
  } const cases[] = {{20'000, 0, 20'000}, {20'000, 5'000, 5'000}, {20'000, 0, 20'000},
                     {3'000, 0, 2'500},   {0, 1'000, 1'250},      {30'000, 0, 20'000},
                     {0, 0, 0},           {0, 10'000, 10'000},    {5'000'000, 0, 2'000'000}};
  for (const auto& [one, other, interval] : cases) {
    EXPECT_EQ(first.set(kReportInterval, one), IoStatus::ok);
    EXPECT_EQ(second.set(kReportInterval, other), IoStatus::ok);
    EXPECT_EQ(get(kReportInterval), interval);
    EXPECT_EQ(sensor.is_on, interval != 0);
  }
}

TEST_F(Sensor, DeliversSamplesWhenTheyAreDue) {
  Service fast, slow, idle;
  EXPECT_EQ(fast.set(kReportInterval, u32{20'000}), IoStatus::ok);
  EXPECT_EQ(slow.set(kReportInterval, u32{100'000}), IoStatus::ok);
  native_run_for(1'050'000);
  EXPECT_EQ(fast.times.size(), 51u);  // the sensor needs 30 ms to warm up
  EXPECT_EQ(slow.times.size(), 11u);
  EXPECT_TRUE(idle.times.empty());
  for (u64 i = 1; i < slow.times.size(); ++i) EXPECT_EQ(slow.times[i] - slow.times[i - 1], 100'000u);

  EXPECT_EQ(slow.set(kDeliversWhenDue, 0), IoStatus::ok);
  slow.times.clear();
  native_run_for(200'000);
  EXPECT_EQ(slow.times.size(), 10u);
  EXPECT_EQ(slow.set(kDeliversWhenDue, 1), IoStatus::ok);
}

TEST_F(Sensor, IncrementsTheSequenceNumberForUndeliveredSamples) {
  EXPECT_EQ(set(kReportInterval, 10'000), IoStatus::ok);
  native_run_for(55'000);
  ASSERT_FALSE(native_reports.empty());
  // The first three samples were measured during the warm-up.
  EXPECT_EQ(native_reports[0].header.sequence, 4);
  hub_patch_calibrates.value = 0;
  native_reports.clear();
  native_run_for(50'000);
  EXPECT_TRUE(native_reports.empty());
  EXPECT_EQ(set(kDeliversUncalibratedSamples, 1), IoStatus::ok);
  native_run_for(50'000);
  EXPECT_EQ(native_reports.size(), 5u);
  hub_patch_calibrates.value = 1;
  EXPECT_EQ(set(kDeliversUncalibratedSamples, 0), IoStatus::ok);
  EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok);
}

TEST_F(Sensor, ConfiguresTheChipForTheRequestedLatency) {
  Service first, second;
  EXPECT_EQ(first.set(kLatency, 100'000), IoStatus::ok);
  EXPECT_EQ(first.set(kReportInterval, 10'000), IoStatus::ok);
  EXPECT_EQ(second.set(kReportInterval, 40'000), IoStatus::ok);
  EXPECT_EQ(sensor.configured, (FakeSensor::ConfiguredChip{10'000, 100'000, 0, 0}));
  EXPECT_EQ(second.set(kLatency, 20'000), IoStatus::ok);  // becomes 40 ms, the interval of this client
  EXPECT_EQ(sensor.configured, (FakeSensor::ConfiguredChip{10'000, 40'000, 0, 0}));
  EXPECT_EQ(second.set(kRequestedChipMode, 3), IoStatus::ok);
  EXPECT_EQ(first.set(kSampleInterval, 1'000), IoStatus::ok);
  EXPECT_EQ(sensor.configured, (FakeSensor::ConfiguredChip{10'000, 40'000, 3, 1'000}));
  EXPECT_EQ(get(kLatency), 40'000u);
}

TEST_F(Sensor, ReportsZeroSamplesPerBatchWhileItIsOff) {
  const auto watermark = [] {
    return get_property<SensorHostRequests>(sensor.record, kHostRequests).watermark;
  };
  EXPECT_EQ(set(kLatency, 100'000), IoStatus::ok);
  EXPECT_EQ(set(kReportInterval, 10'000), IoStatus::ok);
  HMX_main_runloop.call([] { sensor.setBatchPeriod(50'000); });
  EXPECT_EQ(watermark(), 10u);
  EXPECT_EQ(set(kClientActive, 0), IoStatus::ok);
  EXPECT_FALSE(sensor.is_on);
  EXPECT_EQ(watermark(), 0u);
  for (const u32 key : {u32{kReportInterval}, u32{kLatency}}) EXPECT_EQ(set(key, 0), IoStatus::ok);
  EXPECT_EQ(set(kClientActive, 1), IoStatus::ok);
}

TEST_F(Sensor, RefusesTooManyClients) {
  Service first, second, third;
  EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok);
  EXPECT_EQ(first.set(kReportInterval, 10'000), IoStatus::ok);
  EXPECT_EQ(second.set(kReportInterval, 20'000), IoStatus::ok);
  EXPECT_EQ(third.set(kReportInterval, 1'250), IoStatus::no_resources);
  EXPECT_EQ(get(kReportInterval), 10'000u);
}

TEST_F(Sensor, CanBeStartedAgainAfterTheChipHasFailed) {
  Service service;
  sensor.status = IoStatus::io_error;
  EXPECT_EQ(service.set(kReportInterval, 10'000), IoStatus::io_error);
  EXPECT_FALSE(sensor.is_running());
  sensor.status = IoStatus::ok;
  EXPECT_EQ(service.set(kReportInterval, 10'000), IoStatus::ok);
  EXPECT_TRUE(sensor.is_running());
}

TEST_F(Sensor, IsStartedSoonAfterAFailureAlthoughRequestsWereRepeated) {
  Service service;
  sensor.status = IoStatus::io_error;
  for (int i = 0; i < 20; ++i) {
    EXPECT_EQ(service.set(kReportInterval, 10'000), IoStatus::io_error);
    native_run_for(10'000);
  }
  sensor.status = IoStatus::ok;
  native_run_for(500'000);
  EXPECT_TRUE(sensor.is_running());
}

TEST_F(Sensor, CanBeSuspendedAgainAfterTheChipHasFailed) {
  Service service;
  EXPECT_EQ(service.set(kReportInterval, 10'000), IoStatus::ok);
  sensor.status = IoStatus::io_error;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(set(kSuspended, 1), IoStatus::io_error);
  sensor.status = IoStatus::ok;
  EXPECT_EQ(set(kSuspended, 1), IoStatus::ok);
  EXPECT_FALSE(sensor.is_running());
  EXPECT_EQ(set(kSuspended, 0), IoStatus::ok);
  EXPECT_TRUE(sensor.is_running());
}

TEST_F(Sensor, NotifiesClientsOfItsStateAndRate) {
  Service service;
  std::vector<u32> states;
  const auto note = [](void* list, const HMX_report& report) {
    static_cast<std::vector<u32>*>(list)->push_back(Reader(report.payload).read<u32>());
  };
  ignore(HMX_service_register_callback(sensor.record, CallbackKind::state, note, &states, &states));
  listener.received.clear();
  EXPECT_EQ(service.set(kReportInterval, 20'000), IoStatus::ok);
  HMX_main_runloop.call([] {
    sensor.notifyStateChange(200'000, 20'000, kBatches);
    sensor.announceBatchPeriod(200'000);
  });
  EXPECT_EQ(service.set(kReportInterval, 0), IoStatus::ok);
  const u64 rate = Notification::rate, period = Notification::batch_period;
  const std::vector<std::pair<u64, u32>> expected = {
      {rate, 50}, {rate, 5}, {period, 200'000}, {rate, 0}, {period, 0}};
  EXPECT_EQ(listener.received, expected);
  EXPECT_EQ(states, (std::vector<u32>{kBatches, kSingleSamples}));
  ignore(HMX_service_unregister_callback(sensor.record, CallbackKind::state, note, &states, &states));
}

TEST_F(Sensor, DelaysSamplesForASleepingHostButNotForServices) {
  const SensorController& controller = *sensor.controller;
  Service service;
  EXPECT_EQ(set(kReportInterval, 10'000), IoStatus::ok);
  sensor.controller->host_sleeps = true;
  EXPECT_EQ(controller.max_latency(), 80'000u);
  EXPECT_EQ(service.set(kReportInterval, 10'000), IoStatus::ok);
  EXPECT_EQ(controller.max_latency(), 0u);
  sensor.controller->host_sleeps = false;
  EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok);
}

// The host has to repeat a refused request. Requests of services are stored, and can change during the suspension.
TEST_F(Sensor, AppliesRequestsThatServicesMadeDuringItsSuspension) {
  Service service, newcomer;
  EXPECT_EQ(service.set(kReportInterval, 10'000), IoStatus::ok);
  EXPECT_EQ(set(kSuspended, 1), IoStatus::ok);
  EXPECT_FALSE(sensor.is_on);
  EXPECT_EQ(set(kReportInterval, 5'000), IoStatus::not_ready);
  EXPECT_EQ(get(kSuspended), 1u);
  EXPECT_EQ(set(kSuspended, 0), IoStatus::ok);
  EXPECT_TRUE(sensor.is_on);
  EXPECT_EQ(get(kReportInterval), 10'000u);

  EXPECT_EQ(set(kSuspended, 1), IoStatus::ok);
  for (const u32 interval : {5'000, 0}) EXPECT_EQ(service.set(kReportInterval, interval), IoStatus::ok);
  for (const u32 interval : {0, 20'000}) EXPECT_EQ(newcomer.set(kReportInterval, interval), IoStatus::ok);
  EXPECT_FALSE(sensor.is_on);
  EXPECT_EQ(set(kSuspended, 0), IoStatus::ok);
  EXPECT_EQ(get(kReportInterval), 20'000u);
}

struct SensorTestModes : Sensor {
  ~SensorTestModes() { EXPECT_EQ(set(kTestMode, 0), IoStatus::ok); }

  template <typename... Words>
  static IoStatus begin(Words... words) {
    return set_property(sensor.record, kTestMode, std::array{u32(words)...}, sensor.endpoint);
  }
};

TEST_F(SensorTestModes, MustEndBeforeAnotherBegins) {
  EXPECT_EQ(begin(4), IoStatus::ok);
  EXPECT_EQ(get(kReportInterval), 10'000u);
  EXPECT_EQ(begin(8), IoStatus::exclusive_access);
  EXPECT_EQ(set(kSuspended, 1), IoStatus::busy);
  EXPECT_EQ(begin(4, 5'000), IoStatus::ok);
  EXPECT_EQ(get(kReportInterval), 5'000u);
  EXPECT_EQ(begin(0), IoStatus::ok);
  EXPECT_EQ(get(kReportInterval), 0u);
  for (const u32 unknown : {1, 3, 6, 7, 11, 13}) EXPECT_EQ(begin(unknown), IoStatus::unsupported);
  EXPECT_EQ(begin(12), IoStatus::bad_argument);
  EXPECT_EQ(get(kTestMode), 0u);
  EXPECT_EQ(begin(5), IoStatus::ok);
  EXPECT_EQ(set_property(sensor.record, kTestMode, u8{5}, sensor.endpoint), IoStatus::bad_argument);
  EXPECT_EQ(get(kTestMode), 5u) << "a request that is too short does not end the test";
}

TEST_F(SensorTestModes, IgnoreServiceRequestsUntilTheTestModeEnds) {
  Service service;
  EXPECT_EQ(service.set(kReportInterval, 5'000), IoStatus::ok);
  for (const u32 idle : {2, 5}) {
    EXPECT_EQ(begin(idle), IoStatus::ok);
    EXPECT_FALSE(sensor.is_on);
    EXPECT_EQ(service.set(kReportInterval, 2'500), IoStatus::ok);
    EXPECT_FALSE(sensor.is_on);
    EXPECT_EQ(begin(0), IoStatus::ok);
    EXPECT_EQ(get(kReportInterval), 2'500u);
  }
  EXPECT_EQ(set(kReportInterval, 20'000), IoStatus::ok);
  EXPECT_EQ(begin(9), IoStatus::ok);
  EXPECT_EQ(get(kReportInterval), 20'000u);
  EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok);
  EXPECT_FALSE(sensor.is_on);
}

// While a sensor is paused, the clocks of other services do not tick.
TEST_F(SensorTestModes, HaveNoEffectIfTheChipFailsAtTheirStart) {
  static u32 ticks = 0;
  static constinit SystickTimerSource tick;
  tick.RunLoopEventSource::init([](void*) { return ++ticks, 0u; }, nullptr);
  HMX_main_runloop.addEventSource(tick);
  tick.start(50'000);
  EXPECT_EQ(set(kReportInterval, 20'000), IoStatus::ok);
  for (const u32 mode : {2, 4}) {
    sensor.status = IoStatus::io_error;
    EXPECT_EQ(begin(mode), IoStatus::io_error);
    sensor.status = IoStatus::ok;
    EXPECT_EQ(get(kTestMode), 0u);
    native_run_for(205'000);
    EXPECT_EQ(std::exchange(ticks, 0), 4u);
    EXPECT_EQ(sensor.controller->requestedInterval(), 20'000u);
  }
  EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok);
  tick.stop();
}

// The following tests check functions that the host uses for diagnosis.

TEST_F(Sensor, ListsItsClients) {
  Service service;
  EXPECT_EQ(service.set(kReportInterval, 10'000), IoStatus::ok);
  EXPECT_EQ(set(kReportInterval, 20'000), IoStatus::ok);
  std::array<SensorClientInfo, 4> list{};
  Writer out(std::span(reinterpret_cast<u8*>(&list), sizeof list));
  EXPECT_EQ(HMX_service_call(sensor.record, kListClients, {}, out), IoStatus::ok);
  EXPECT_EQ(out.used(), sizeof list);
  EXPECT_STREQ(list[0].name, "<aggregate>");
  EXPECT_EQ(list[0].interval, 10'000u);
  EXPECT_TRUE(std::ranges::any_of(list, [](const SensorClientInfo& client) {
    return client.interval == 20'000 && std::string_view(client.name) == "accel";
  }));
  const u32 index = 3;
  EXPECT_EQ(HMX_service_call(sensor.record, kListClients, bytes_of(index), out), IoStatus::no_memory);
  EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok);
}

TEST_F(Sensor, ReadsAndWritesTheChipsRegisters) {
  struct [[gnu::packed]] {
    SensorRegisters registers{5, 2};
    u8 values[2] = {0x11, 0x22};
  } request;
  u8 answer[16];
  Writer out(answer);
  EXPECT_EQ(HMX_service_call(sensor.record, kWriteRegisters, bytes_of(request), out), IoStatus::ok);
  EXPECT_EQ(out.used(), 0u);
  EXPECT_EQ(HMX_service_call(sensor.record, kReadRegisters, bytes_of(request.registers), out), IoStatus::ok);
  EXPECT_EQ(out.used(), 2u);
  EXPECT_EQ(answer[1], 0x22);
  request.registers.count = 129;
  EXPECT_EQ(HMX_service_call(sensor.record, kReadRegisters, bytes_of(request.registers), out),
            IoStatus::bad_argument);
  const auto dump = get_property<std::array<u16, 6>>(sensor.record, kRegisterDump);
  EXPECT_EQ(dump, (std::array<u16, 6>{2, 0, 1, 0, 5, 0x11}));
}

std::string check_text(u32 section) {
  u8 text[256];
  Writer out(text);
  EXPECT_EQ(HMX_service_get_property(sensor.record, kFirstComponentCheckText + section, out, text),
            IoStatus::ok);
  std::string readable;
  for (u64 i = 0; i < out.used();) {
    const u8 kind = text[i++];
    u32 number;
    if (kind == 0) {
      std::memcpy(&number, text + i, sizeof number);
      readable += std::to_string(number);
      i += sizeof number;
    } else if (kind == 2) {
      readable += reinterpret_cast<char*>(text + i);
      i += std::strlen(reinterpret_cast<char*>(text + i)) + 1;
    } else {
      readable += '\n';
    }
  }
  return readable;
}

TEST_F(Sensor, RecordsTheTimeAtWhichSamplesStopped) {
  EXPECT_EQ(set(kReportInterval, 20'000), IoStatus::ok);
  native_run_for(100'000);
  EXPECT_TRUE(check_text(2).starts_with("lockup: ts=0 "));
  sensor.is_dead = true;
  native_run_for(300'000);
  sensor.is_dead = false;
  native_run_for(50'000);
  EXPECT_FALSE(check_text(2).starts_with("lockup: ts=0 "));
  EXPECT_EQ(check_text(2).find("recvr : ts=0 "), std::string::npos);
  EXPECT_TRUE(
      check_text(0).starts_with("raw=[0, 20000]\nsmp=[20000, 20000]\nbat=[20000, 20000, 0]\nenable: ts="));
  EXPECT_NE(check_text(3).find("\npower=[1]\nlockup=[255]\nopmode=[0]\n"), std::string::npos);
  EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok);
}

// Other services with periodic work are called when the sensor's samples arrive, so that they need not wake the core.
TEST_F(Sensor, TimersOfOtherServicesFireWhenSamplesArrive) {
  static std::vector<u64> ticks;
  static constinit SystickTimerSource tick;
  tick.RunLoopEventSource::init([](void*) { return ticks.push_back(HMX_get_time()), 0u; }, nullptr);
  HMX_main_runloop.addEventSource(tick);
  tick.start(50'000);
  native_run_for(505'000);
  EXPECT_EQ(ticks.size(), 10u) << "by its own timer";

  const u64 start = HMX_get_time();
  HMX_main_runloop.call([] { sensor.announceBatchPeriod(20'000); });
  ticks.clear();
  for (u32 i = 0; i < 30; ++i) {
    native_run_for(20'000);
    HMX_main_runloop.call([] { sensor.notifySampleTime(HMX_get_time()); });
  }
  EXPECT_NEAR(static_cast<double>(ticks.size()), 12, 3);
  for (const u64 time : ticks) EXPECT_EQ((time - start) % 20'000, 0u) << "with a batch";

  ticks.clear();
  native_run_for(550'000);
  EXPECT_NEAR(static_cast<double>(ticks.size()), 10, 1) << "the sensor is silent";

  EXPECT_EQ(set(kSuspended, 1), IoStatus::ok);
  HMX_main_runloop.call([] { sensor.notifySampleTime(HMX_get_time()); });
  ticks.clear();
  native_run_for(200'000);
  EXPECT_TRUE(ticks.empty());
  EXPECT_EQ(set(kSuspended, 0), IoStatus::ok);
  HMX_main_runloop.call([] { sensor.announceBatchPeriod(0); });
  native_run_for(205'000);
  EXPECT_EQ(ticks.size(), 4u);
  tick.stop();
  ticks.clear();
  native_run_for(100'000);
  EXPECT_TRUE(ticks.empty());
}
}  // namespace
SERVICE(bmi284_accelerometer, sensor);
SERVICE(profile, listener);

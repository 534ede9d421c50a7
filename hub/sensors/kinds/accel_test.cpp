#include "hub/sensors/kinds/accel.h"

#include "hub/framework/services/client.h"
#include "hub/framework/services/table.h"
#include "hub/native/sensors.h"

namespace {
constexpr s32 kOne = 1 << 16;

class FakeAccel final : public FakeChip<Accel> {
 public:
  constexpr FakeAccel() : FakeChip(controller_) {}

  IoStatus start(RunLoop& run_loop) override {
    static constexpr ChipSetting kRanges[] = {{8, 0}, {32, 1}};
    set_range_table(kRanges);
    ignore(FakeChip::start(run_loop));
    return setDriverDefaults(8, 0, kOne, 0);
  }
  IoStatus applyFullScale(u32 range) override {
    calibration_full_scale = range;
    return IoStatus::ok;
  }
  void measure(u64 time) override { processSample(time, 25 * kOne, counts, true); }

  u32 noiseAmplitude(u32 level) override { return has_noise ? level : 0; }

  Axes counts{1000, 0, -1000};
  bool has_noise = false;

 private:
  ControllerWithClientStorage<AccelController, 18> controller_{*this, AccelController::kSelectableFilters};
};
constinit FakeAccel accel;

std::vector<HMX_motion_sample> samples_of(u16 type) {
  std::vector<HMX_motion_sample> found;
  for (const NativeReport& report : native_reports)
    if (report.header.type == type) found.push_back(report.as<HMX_motion_sample>());
  return found;
}

struct Accelerometer : testing::Test {
  Accelerometer() {
    native_start_services();
    native_reports.clear();
    accel.counts = {1000, 0, -1000};
  }
  ~Accelerometer() {
    EXPECT_EQ(set(kReportInterval, 0u), IoStatus::ok);
    native_run_for(1);
  }
  template <typename T>
  static IoStatus set(u32 key, const T& value) {
    return set_property(accel.record, key, value, accel.endpoint);
  }
};

// Services get unfiltered samples. The host gets filtered samples, which begin when the filter has settled.
TEST_F(Accelerometer, DeliversBothUnfilteredAndFilteredSamples) {
  EXPECT_EQ(set(kReportInterval, 10'000), IoStatus::ok);
  EXPECT_EQ(accel.configured.interval, 1'250u);
  native_run_for(305'000);
  const auto plain = samples_of(kInternalAccelerationSample), filtered = samples_of(kAccelerationSample);
  ASSERT_EQ(plain.size(), 31u);
  ASSERT_EQ(filtered.size(), 29u);
  for (const HMX_motion_sample& sample : plain)
    EXPECT_EQ((Axes{sample.x, sample.y, sample.z}), (Axes{kOne, 0, -kOne}));
  EXPECT_NEAR(from_q16(filtered.back().x), 1, 0.01);
}

TEST_F(Accelerometer, DoesNotFilterAtALowChipRate) {
  EXPECT_EQ(set(kIntervalCapped, 0), IoStatus::ok);
  EXPECT_EQ(set(kReportInterval, 20'000), IoStatus::ok);
  EXPECT_EQ(accel.configured.interval, 20'000u);
  EXPECT_EQ(get_property(accel.record, kFilterActive), 0u);
  native_run_for(50'000);
  EXPECT_EQ(samples_of(kAccelerationSample).size(), 2u);
  EXPECT_EQ(samples_of(kAccelerationSample).at(0).x, kOne);
  EXPECT_EQ(set(kIntervalCapped, 1), IoStatus::ok);
  EXPECT_EQ(get_property(accel.record, kFilterActive), 1u);
  EXPECT_EQ(accel.configured.interval, 1'250u) << "which the filter is made for";
}

TEST_F(Accelerometer, DoesNotFilterSamplesFromBeforeAPause) {
  EXPECT_EQ(set(kReportInterval, 2'500), IoStatus::ok);
  for (const u32 pause : {u32{kSuspended}, u32{kRawOutput}}) {
    accel.counts = {1000, 0, 0};
    native_run_for(50'000);
    EXPECT_EQ(set(pause, 1), IoStatus::ok);
    accel.counts = {-1000, 0, 0};
    native_run_for(50'000);
    native_reports.clear();
    EXPECT_EQ(set(pause, 0), IoStatus::ok);
    native_run_for(50'000);
    const auto filtered = samples_of(kAccelerationSample);
    ASSERT_FALSE(filtered.empty());
    EXPECT_NEAR(from_q16(filtered[0].x), -1, 0.1) << pause;
  }
}

// The sample waits in the chip's FIFO while another client requests a high rate, for which samples are filtered.
TEST_F(Accelerometer, DeliversSamplesFromBeforeTheFiltersStart) {
  EXPECT_EQ(set(kIntervalCapped, 0), IoStatus::ok);
  EXPECT_EQ(set(kReportInterval, 10'000), IoStatus::ok);
  native_run_for(29'800);
  const u64 measured = HMX_get_time();
  native_run_for(100);
  EXPECT_EQ(set_property(accel.record, kReportInterval, 1'250u, this), IoStatus::ok);
  EXPECT_EQ(get_property(accel.record, kFilterActive), 1u);
  native_reports.clear();
  HMX_main_runloop.call([measured] { accel.measure(measured); });
  EXPECT_EQ(samples_of(kAccelerationSample).size(), 1u);
  accel.controller->remove(this);
  EXPECT_EQ(set(kIntervalCapped, 1), IoStatus::ok);
}

TEST_F(Accelerometer, SubtractsTheChipsDelayFromTheTimesOfSamples) {
  constexpr u64 kDelay = 1'000'000;
  EXPECT_EQ(set(kGroupDelay, kDelay), IoStatus::ok);
  EXPECT_EQ(set(kReportInterval, 10'000), IoStatus::ok);
  native_run_for(50'000);
  ASSERT_FALSE(native_reports.empty());
  EXPECT_GE(HMX_get_time() - native_reports.back().header.time, kDelay);
  EXPECT_EQ(set(kGroupDelay, u64{0}), IoStatus::ok);
}

TEST_F(Accelerometer, DetectsMotion) {
  constexpr u32 kThreshold = 2 * kOne, kMeasurementDuration = 24'000;
  EXPECT_EQ(set(kMotionDetector, MotionThreshold{1, kThreshold, kMeasurementDuration}), IoStatus::ok);
  EXPECT_EQ(get_property<MotionDetector>(accel.record, kMotionDetector).threshold.duration,
            kMeasurementDuration);
  EXPECT_EQ(set(kReportInterval, 100'000), IoStatus::ok);
  const auto events = [](u64 duration = 50'000) {
    native_reports.clear();
    native_run_for(duration);
    return std::ranges::count(samples_of(kAccelerationSample), 1u,
                              [](const auto& sample) { return sample.event; });
  };
  EXPECT_EQ(events(), 0);
  accel.counts = {0, -3000, 0};
  // An event for each sample, starting 24 ms after the first sample above the threshold.
  EXPECT_EQ(events(), 20);
  accel.counts = {0, -1999, 0};
  EXPECT_EQ(events(), 0);
  for (u32 i = 0; i < 10; ++i) {
    accel.counts = {0, i % 2 ? -3000 : 0, 0};
    EXPECT_EQ(events(10'000), 0) << "a pause restarts the duration";
  }
  EXPECT_EQ(set(kMotionDetector, MotionThreshold{2}), IoStatus::unsupported);
  EXPECT_EQ(set(kMotionDetector, MotionThreshold{0}), IoStatus::ok);
  accel.counts = {0, -3000, 0};
  EXPECT_EQ(events(), 0);
}

// A single strong sample after a pause is no motion, although the watch was also moving before the pause.
TEST_F(Accelerometer, DoesNotDetectMotionAcrossAPause) {
  EXPECT_EQ(set(kMotionDetector, MotionThreshold{1, kOne, 50'000}), IoStatus::ok);
  EXPECT_EQ(set(kReportInterval, 10'000), IoStatus::ok);
  accel.counts = {2000, 0, 0};
  native_run_for(30'000);
  EXPECT_EQ(set(kSuspended, 1), IoStatus::ok);
  native_run_for(1'000'000);
  native_reports.clear();
  EXPECT_EQ(set(kSuspended, 0), IoStatus::ok);
  native_run_for(30'000);
  const auto samples = samples_of(kAccelerationSample);
  EXPECT_FALSE(samples.empty());
  for (const HMX_motion_sample& sample : samples) EXPECT_FALSE(sample.event);
  EXPECT_EQ(set(kMotionDetector, MotionThreshold{0}), IoStatus::ok);
}

TEST_F(Accelerometer, DoesNotDetectMotionForARefusedClient) {
  std::array<u8, 18> others{};
  for (u8& other : others) ignore(set_property(accel.record, kLatency, 0u, &other));
  const MotionThreshold request{1, kOne, 0};
  EXPECT_EQ(set_property(accel.record, kMotionDetector, request, this), IoStatus::no_resources);
  EXPECT_EQ(get_property<MotionDetector>(accel.record, kMotionDetector).threshold.is_on, 0u);
  for (u8& other : others) accel.controller->remove(&other);
}

struct [[gnu::packed]] NamedInterval {
  explicit NamedInterval(u64 client, u32 interval) : client(client), interval(interval) {}
  u64 client;
  u32 length = sizeof name;
  char name[14] = {'r', 'e', 'p', 'o', 'r', 't', 'I', 'n', 't', 'e', 'r', 'v', 'a', 'l'};
  u32 interval;
};

IoStatus call(u32 code, Bytes data, std::span<u8> answer = {}, u64* used = nullptr) {
  Writer out(answer);
  const IoStatus status = HMX_service_call(accel.record, code, data, out);
  if (used) *used = out.used();
  return status;
}

using Transport = HMXServiceClient::Transport;

TEST_F(Accelerometer, StoresTheNewestSamplesForHostProcesses) {
  constexpr u64 kRecord = sizeof(HMX_sample_ring_record);
  for (const u64 id : {1, 2}) {
    const HMXServiceClient::Request request{id, Transport(id), 4, kRecord, 0, 0};
    EXPECT_EQ(call(kOpenClient, bytes_of(request)), IoStatus::ok);
    EXPECT_EQ(call(kSetPropertyByName, bytes_of(NamedInterval(id, 10'000))), IoStatus::ok);
  }
  native_run_for(200'000);
  for (const u64 id : {1, 2}) {
    std::array<HMX_sample_ring_record, 4> records;
    u64 used = 0;
    EXPECT_EQ(call(kReadClientSampleRingCommandCode, bytes_of(id),
                   {reinterpret_cast<u8*>(&records), sizeof records}, &used),
              IoStatus::ok);
    ASSERT_EQ(used, sizeof records);
    for (u32 i = 0; i < 4; ++i) {
      EXPECT_EQ(u32{records[i].type}, u32{kAccelerationSample});
      EXPECT_EQ(u64{records[i].time}, records[0].time + i * 10'000);
    }
    EXPECT_EQ(call(kCloseClient, bytes_of(id)), IoStatus::ok);
  }
  EXPECT_EQ(call(kSetPropertyByName, bytes_of(NamedInterval(1, 10'000))), IoStatus::not_found);
  EXPECT_FALSE(accel.is_on) << "nobody is left";
}

TEST_F(Accelerometer, WritesEachSampleIntoSharedMemory) {
  constexpr u32 kMaxSize = 52, kHalf = 64, kSize = 64 + 2 * kHalf;
  alignas(64) static std::array<std::byte, kSize> memory{};
  const u64 address = reinterpret_cast<u64>(memory.data());
  const HMXServiceClient::Request request{
      7, Transport::ping_pong, static_cast<u32>(address), static_cast<u32>(address >> 32), kSize, kMaxSize};
  ASSERT_EQ(call(kOpenClient, bytes_of(request)), IoStatus::ok);
  EXPECT_EQ(set(kReportInterval, 1'000'000), IoStatus::ok);
  native_run_for(10'000);
  Reader newest{Bytes(memory).subspan(Reader(memory).read<u32>())};
  EXPECT_LE(HMX_get_time() - newest.read<u64>(), 1'250u) << "though none is due";
  EXPECT_EQ(newest.read<u32>(), sizeof(HMX_sample_ring_record));
  const auto record = newest.read<HMX_sample_ring_record>();
  EXPECT_EQ(u32{record.type}, u32{kInternalAccelerationSample});
  EXPECT_EQ(s32{record.sample.x}, kOne);
  EXPECT_EQ(call(kCloseClient, bytes_of(u64{7})), IoStatus::ok);
}

// A process that ends without closing its client leaves the client's memory to others.
TEST_F(Accelerometer, ReopenedClientStopsWritingToItsFormerMemory) {
  constexpr u32 kMaxSize = 52, kSize = 64 + 2 * 64;
  alignas(64) static std::array<std::byte, kSize> former{}, current{};
  for (const auto* const memory : {&former, &current}) {
    const u64 address = reinterpret_cast<u64>(memory->data());
    const HMXServiceClient::Request request{
        7, Transport::ping_pong, static_cast<u32>(address), static_cast<u32>(address >> 32), kSize, kMaxSize};
    ASSERT_EQ(call(kOpenClient, bytes_of(request)), IoStatus::ok);
  }
  EXPECT_EQ(set(kReportInterval, 1'000'000), IoStatus::ok);
  native_run_for(10'000);
  const std::array<std::byte, kSize> unwritten{};
  EXPECT_EQ(former, unwritten);
  EXPECT_NE(current, unwritten);
  EXPECT_EQ(call(kCloseClient, bytes_of(u64{7})), IoStatus::ok);
}

TEST_F(Accelerometer, DoesLessForProcessesOfASleepingHost) {
  constexpr u32 kMaxSize = 52, kSize = 64 + 2 * 64;
  alignas(64) static std::array<std::byte, kSize> memory{};
  const u64 address = reinterpret_cast<u64>(memory.data());
  const HMXServiceClient::Request requests[] = {
      {1, Transport::static_ring, 4, sizeof(HMX_sample_ring_record), 0, 0},
      {2, Transport::ping_pong, static_cast<u32>(address), static_cast<u32>(address >> 32), kSize, kMaxSize}};
  for (const auto& request : requests) ASSERT_EQ(call(kOpenClient, bytes_of(request)), IoStatus::ok);
  EXPECT_EQ(call(kSetPropertyByName, bytes_of(NamedInterval(1, 10'000))), IoStatus::ok);
  for (const bool is_awake : {true, false, true}) {
    accel.endpointPowerChanged(*accel.endpoint, is_awake);
    native_run_for(1);
    EXPECT_EQ(accel.rates.max_latency, is_awake ? 0u : 80'000u);
    memory.fill({});
    native_run_for(10'000);
    EXPECT_EQ(Reader(memory).read<u32>() != 0, is_awake) << "shared memory is written";
  }
  for (const u64 id : {1, 2}) EXPECT_EQ(call(kCloseClient, bytes_of(id)), IoStatus::ok);
}

TEST_F(Accelerometer, RefusedClientsDoNotCountTowardsTheClientLimit) {
  const auto open = [](u64 id, u32 records) {
    return call(kOpenClient, bytes_of(HMXServiceClient::Request{id, Transport::static_ring, records,
                                                                sizeof(HMX_sample_ring_record), 0, 0}));
  };
  for (u32 attempt = 0; attempt < 20; ++attempt)
    EXPECT_EQ(open(1, 1000), IoStatus::no_space) << "too long a ring";
  for (u64 id = 1; id <= 16; ++id) EXPECT_EQ(open(id, 10), IoStatus::ok);
  EXPECT_EQ(open(17, 10), IoStatus::no_resources);
  for (u64 id = 1; id <= 16; ++id) EXPECT_EQ(call(kCloseClient, bytes_of(id)), IoStatus::ok);
}

TEST_F(Accelerometer, KeepsTheLatencyLimitWhenANewOneIsRefused) {
  constexpr u32 kLimit = 20'000;
  EXPECT_EQ(set(kLatencyLimit, kLimit), IoStatus::ok);
  EXPECT_EQ(set(kLatencyLimit, u16{1}), IoStatus::bad_argument) << "too short";
  EXPECT_EQ(get_property(accel.record, kLatencyLimit), kLimit);
  EXPECT_EQ(set(kLatencyLimit, u32{0}), IoStatus::ok);
}

// Of the properties kCalibrationMatrix, kCalibration and kScaledOrientationMatrix, each overrides the previous ones,
// and is ignored once a later one was set. A second kCalibrationMatrix is also ignored; a second
// kScaledOrientationMatrix turns the matrix further.
TEST_F(Accelerometer, CalibrationPropertiesOverrideEachOtherInAFixedOrder) {
  struct {
    u32 version, full_scale;
    Matrix3 matrix;
  } record{1, 32, diagonal(3 * kOne)}, orientation{1, 0, {{{0, kOne, 0}, {-kOne, 0, 0}, {0, 0, kOne}}}};
  const auto matrix = [] { return get_property<Matrix3>(accel.record, kCalibrationMatrix); };
  EXPECT_EQ(set(kCalibrationMatrix, diagonal(2 * kOne)), IoStatus::ok);
  EXPECT_EQ(matrix(), diagonal(2 * kOne));
  EXPECT_EQ(set(kCalibrationMatrix, diagonal(5 * kOne)), IoStatus::ok);
  EXPECT_EQ(matrix(), diagonal(2 * kOne)) << "the first one stays";
  EXPECT_EQ(set(kCalibration, record), IoStatus::ok);
  EXPECT_EQ(matrix(), diagonal(3 * kOne));
  EXPECT_EQ(accel.calibration_full_scale, 32u);
  EXPECT_EQ(set(kScaledOrientationMatrix, orientation), IoStatus::ok);
  EXPECT_EQ(matrix(), orientation.matrix);
  EXPECT_EQ(set(kScaledOrientationMatrix, orientation), IoStatus::ok);
  EXPECT_EQ(matrix(), (Matrix3{{{-kOne, 0, 0}, {0, -kOne, 0}, {0, 0, kOne}}})) << "turned once more";
  record.version = 2;
  EXPECT_EQ(set(kCalibration, record), IoStatus::bad_argument) << "too short";
  record.version = 1;
  EXPECT_EQ(set(kCalibration, record), IoStatus::ok);
  EXPECT_NE(matrix(), record.matrix);

  const std::array<s32, 5> offsets{0, 0, 1000, 0, -1000};
  EXPECT_EQ(set(kOffsets, offsets), IoStatus::ok);
  EXPECT_EQ(accel.convertSample({1000, 2000, 0}, 1000), (Axes{0, -2 * kOne, kOne}));
  EXPECT_EQ(set(kRawOutput, 1), IoStatus::ok);
  EXPECT_EQ(accel.convertSample({1000, 2000, 0}, 1000), (Axes{1000, 2000, 0}));
  EXPECT_EQ(set(kRawOutput, 0), IoStatus::ok);
  EXPECT_EQ(accel.setDriverDefaults(8, 0, kOne, 0), IoStatus::ok);
}

struct AccelerometerTestMode : Accelerometer {
  AccelerometerTestMode() { EXPECT_EQ(set(kReportInterval, 10'000), IoStatus::ok); }
  ~AccelerometerTestMode() {
    accel.has_noise = false;
    EXPECT_EQ(set(kTestMode, 0), IoStatus::ok);
  }

  static std::vector<HMX_motion_sample> measure() {
    native_reports.clear();
    native_run_for(500'000);
    return samples_of(kInternalAccelerationSample);
  }
};

TEST_F(AccelerometerTestMode, CanAddNoiseOrReplaceSamplesByNoise) {
  constexpr s32 kLevel = 100, kDefaultLevel = 32768;
  accel.has_noise = true;
  const struct {
    std::array<u32, 3> request;
    s32 x, range;
  } cases[] = {{{8, 1, kLevel}, 0, kLevel},
               {{8, 0, kLevel}, kLevel, 1},
               {{8, 2, kLevel}, kOne, 1},
               {{0}, kOne, kDefaultLevel}};
  for (const auto& [request, x, range] : cases) {
    EXPECT_EQ(set(kTestMode, request), IoStatus::ok);
    s32 farthest = 0;
    for (const HMX_motion_sample& sample : measure()) farthest = std::max(farthest, std::abs(sample.x - x));
    EXPECT_LT(farthest, range);
    EXPECT_GE(farthest, range * 3 / 4) << "noise is noise";
  }
}

TEST_F(AccelerometerTestMode, CanReplaceMeasuredValues) {
  struct [[gnu::packed]] Value {
    u32 kind, operation;
    s32 a, b;
  };
  const struct [[gnu::packed]] {
    u32 mode = 7;
    u8 has_seed = 1;
    u32 seed = 1;
    Value time{5, 0, 100 * kOne, 0};       // adds 100 microseconds
    Value axes[3] = {{5, 2, kOne / 2, 0},  // multiplies by one half
                     {3, 1, 0, kOne},      // adds uniform noise between -1/2 and 1/2
                     {2, 0, 0, 0}};
  } request;
  EXPECT_EQ(set(kTestMode, 7), IoStatus::bad_argument);
  EXPECT_EQ(set(kTestMode, request), IoStatus::ok);
  s32 least = kOne, most = -kOne;
  for (const HMX_motion_sample& sample : measure()) {
    EXPECT_EQ(s32{sample.x}, kOne / 2);
    EXPECT_EQ(s32{sample.z}, -kOne);
    least = std::min<s32>(least, sample.y);
    most = std::max<s32>(most, sample.y);
  }
  EXPECT_TRUE(least >= -kOne / 2 && least < -kOne / 4 && most > kOne / 4 && most < kOne / 2)
      << least << ' ' << most;
}
}  // namespace
SERVICE(bmi284_accelerometer, accel);

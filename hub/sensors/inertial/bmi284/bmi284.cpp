#include "hub/sensors/inertial/bmi284/bmi284.h"

#include "hub/buses/board_ports.h"
#include "hub/framework/log.h"
#include "hub/framework/services/table.h"
#include "hub/framework/sleep.h"

using namespace bmi284;

namespace {
constexpr u16 kShadowedRegisters[] = {
    kWatermark, kPower, kAccelerometer, kGyroscope, kDecimation, kUnknownSetting50, kDataInterrupt};
constexpr u16 kDumpedRegisters[] = {0x00, 0x02, 0x1C, 0x1E, 0x20, 0x22, 0x24, 0x50, 0x52, 0x54, 0x58};

constexpr ChipSetting kIntervalCodes[] = {{20000, 4}, {10000, 3}, {5000, 2}, {2500, 1}, {1250, 0}};
constexpr u32 kSampleRates[] = {800, 400, 200, 100, 50};
constexpr ChipSetting kFilterCodes[] = {{0, 0x10}, {25, 4}, {50, 3}, {100, 2}, {200, 1}, {400, 0}};
constexpr ChipSetting kModes[] = {{20, 0x800}, {40, 0x400}, {60, 0}};
constexpr ChipSetting kRateDivisorCodes[] = {{2, 0}, {4, 1}};

constexpr ImuModel::SensorSettings make_sensor_settings(u32 number, u32 range_mask, ChipSettings ranges) {
  return {{number, range_mask, ranges}, {number, 0x17, kFilterCodes}, {number, 0xC00, kModes}};
}

constexpr u32 kFifoEntrySize = 20;
union EntryHeader {
  u16 word = 0;
  Field<u16, 8, 8> temperature;
  Field<u16, 9, 9> acceleration;
  Field<u16, 10, 10> rotation;
  Field<u16, 12, 14> rate;
};
struct RawFifoEntry {
  u16 header;
  s16 temperature;
  u16 unused;
  std::array<s16, 3> acceleration, rotation;
  u16 unused2;
};
static_assert(sizeof(RawFifoEntry) == kFifoEntrySize);

// Passes reports from the pipeline of the accelerometer or the gyroscope (`part`) to its controller.
void pass_to_controller(void* part, const SensorReport& report) {
  if (report.header.type != kAccelerationSample && report.header.type != kGyroscopeSample) return;
  const bool is_event = report.as<HMX_motion_sample>().event == 1;
  static_cast<FervonSensor*>(part)->controller->deliverReport(report, is_event, kKeepForHost);
}
}  // namespace

constexpr ImuModel Bmi284::kModel{
    .fifo = {.number = kFifo, .entry_size = kFifoEntrySize, .max_entries = 16, .frames = 8},
    .register_size = sizeof(u16),
    .watermark = kWatermark,
    .power = kPower,
    .decimation = kDecimation,
    .data_interrupt = kDataInterrupt,
    .shadowed = kShadowedRegisters,
    .dumped = kDumpedRegisters,
    .intervals = kIntervalCodes,
    .rates = kSampleRates,
    .divisors = kRateDivisorCodes,
    .parts = {make_sensor_settings(bmi284::kAccelerometer, 0x100, kAccelerometerRanges),
              make_sensor_settings(bmi284::kGyroscope, 0x300, kGyroscopeRanges)},
};

// Functions that identify the chip.

const char* Bmi284::model() const { return (variant_ & 0xF) == kBmi286Variant ? "BMI286" : "BMI284"; }

IoStatus Bmi284::readIdentity() {
  constexpr u32 kPowerUpTime = 3000;
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  HMX_sleep_us(kPowerUpTime);
  manufacturer_ = read(kManufacturer);
  chip_ = read(kDeviceId);
  variant_ = read(kVariant);
  port_.disable(HMXRegisterPort::kRegisterAccessChannel);
  const bool is_there = manufacturer_ == kManufacturerId && (chip_ & 0xFF) == kBmi284ChipId;
  return is_there ? IoStatus::ok : IoStatus::no_device;
}

IoStatus Bmi284::start(RunLoop& main) {
  constexpr u32 kWarmUp = 10'000, kAccelerometerScale = 64'000, kGyroscopeScale = 4'000;
  if (const IoStatus status = wake(main, program_, results_); status != IoStatus::ok) return status;
  for (u32 each = 0; each < kPartCount; ++each) {
    sensor(each).initPipeline(sizeof(SensorReport));
    sensor(each).setReportSink(pass_to_controller, &sensor(each));
    sensor(each).send_samples_to_pipeline(true);
  }
  ignore(accelerometer_.setDriverDefaults(32, kWarmUp, kAccelerometerScale, 0));
  ignore(gyroscope_.setDriverDefaults(2000, kGyroscopeScale, 0));
  return IoStatus::ok;
}

// Functions that operate the chip

bool Bmi284::canChangeOperatingMode(u32 part, u32) { return sensor(part).operating_mode() != 1; }

IoStatus Bmi284::configureRates(u32 part, u32, u32, u32, u32) {
  if (!canChangeOperatingMode(part, kChangeableRates)) return HMX_failure(IoStatus::not_permitted);
  const CombinedRequests combined =
      combined_requests([](const InertialSensor& sensor) { return sensor.requested_mode() != 0; });
  if (!combined.interval) return HMX_failure(IoStatus::ok);  // the last client has stopped
  update_sample_intervals();
  const bool second_decides = combined.secondary && combined.secondary <= combined.interval;
  const ChipSetting& rate =
      accelerometer_.lookupInterval(second_decides ? combined.secondary : combined.interval);
  if (rate.value > combined.interval) HMX_assert_fail(rate.value);
  base_interval_ = rate.value;
  for (u32 each = 0; each < kPartCount; ++each)
    divisors_[each] = sensor(each).requested_mode() > 1 ? divisor(sensor(each).rates.requested) : 1;
  return apply_sample_rates(rate.code, combined.latency);
}

Bmi284::Entry Bmi284::decode(Bytes entry) const {
  const auto raw = Reader(entry).read<RawFifoEntry>();
  return decode_entry(EntryHeader{raw.header}, raw);
}

void Bmi284::deliver_entry(const Entry& entry, u64 time, bool is_last) {
  for_each_enabled_part([&](InertialSensor& sensor, u32 part) {
    const auto& [is_valid, counts] = entry.samples[part];
    const auto [x, y, z] = counts;
    sensor.notifyRawFrame(time, x, y, z, is_valid);
  });
  Bmi284Family::deliver_entry(entry, time, is_last);
}

void Bmi284::printStatus(u32 section, TaggedWriter& out) {
  if (section != 0) return;
  _hmx_tlv_append_end(out << "fifo-ths=" << fifo_.watermark() << " (" << fifo_divisor_
                          << ") en=" << enabled_);
  print_rates(out);
}

namespace {
extern Bmi284 bmi284_driver;
constinit ImuAccelPart accelerometer(bmi284_driver);
constinit ImuGyroPartWithController<ImuGyroController> gyroscope(bmi284_driver, 0, 1250);
constinit Bmi284 bmi284_driver(bmi284_port, accelerometer, gyroscope);
}  // namespace
SERVICE(bmi284, bmi284_driver);
SERVICE(bmi284_accelerometer, accelerometer);
SERVICE(bmi284_gyroscope, gyroscope);

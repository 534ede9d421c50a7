#include "hub/sensors/inertial/bmi284tc/bmi284tc.h"

#include "hub/buses/board_ports.h"
#include "hub/framework/log.h"
#include "hub/framework/services/table.h"
#include "hub/framework/sleep.h"
#include "kernel/crash.h"

using namespace bmi284tc;

namespace {
constexpr u16 kShadowedRegisters[] = {kWatermark,           kPower,      bmi284tc::kAccelerometer,
                                      bmi284tc::kGyroscope, kDecimation, kUnknownSetting118,
                                      kUnknownSetting11A};
constexpr u16 kDumpedRegisters[] = {0x00, 0x02, 0x1C, 0x1E, 0x20, 0x22, 0x24, 0x118, 0x11A, 0x142, 0x1C4};

constexpr ChipSetting kIntervalCodes[] = {{20000, 5}, {10000, 4}, {5000, 3}, {2500, 2}, {1250, 1}};
constexpr u32 kSampleRates[] = {1600, 800, 400, 200, 100, 50};
constexpr ChipSetting kFilterCodes[] = {{0, 0x10}, {25, 5}, {50, 4}, {100, 3}, {200, 2}, {400, 1}};
constexpr ChipSetting kRateDivisorCodes[] = {{2, 0}, {4, 1}, {8, 2}, {16, 3}};

constexpr ImuModel::SensorSettings make_sensor_settings(u32 number, u32 range_mask, ChipSettings ranges) {
  return {{number, range_mask, ranges}, {number, 0x17, kFilterCodes}, {}};
}

constexpr u32 kFifoEntrySize = 24;
union EntryHeader {
  u16 word = 0;
  Field<u16, 8, 8> temperature;
  Field<u16, 9, 9> rotation;
  Field<u16, 10, 10> acceleration;
  Field<u16, 12, 14> rate;
};
struct RawFifoEntry {
  u16 header, unused;
  s16 temperature;
  std::array<s16, 3> acceleration, unused2, rotation;
};
static_assert(sizeof(RawFifoEntry) == kFifoEntrySize);
}  // namespace

constexpr ImuModel Bmi284tc::kModel{
    .fifo = {.number = kFifo, .entry_size = kFifoEntrySize, .max_entries = 16, .frames = 8},
    .register_size = sizeof(u16),
    .watermark = kWatermark,
    .power = kPower,
    .decimation = kDecimation,
    .shadowed = kShadowedRegisters,
    .dumped = kDumpedRegisters,
    .intervals = kIntervalCodes,
    .rates = kSampleRates,
    .divisors = kRateDivisorCodes,
    .parts = {make_sensor_settings(bmi284tc::kAccelerometer, 0x100, kAccelerometerRanges),
              make_sensor_settings(bmi284tc::kGyroscope, 0x300, kGyroscopeRanges)},
};

// Functions that identify the chip.

IoStatus Bmi284tc::readIdentity() {
  constexpr u32 kPowerUpTime = 3000;
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  HMX_sleep_us(kPowerUpTime);
  // If only the image has restarted while it used the chip's hidden page, this page is still unlocked.
  if (read_hidden_register(kPage) == kPageUnlockedValue) write_register_and_wait(kPage, kPageLockedValue);
  manufacturer_ = read(kManufacturer);
  chip_ = read(kDeviceId);
  port_.disable(HMXRegisterPort::kRegisterAccessChannel);
  const bool is_there = manufacturer_ == kManufacturerId && (chip_ & ~kChipOptionBit) == kBmi284tcChipId;
  return is_there ? IoStatus::ok : IoStatus::no_device;
}

IoStatus Bmi284tc::start(RunLoop& main) {
  constexpr u32 kWarmUp = 3'000, kAccelerometerScale = 64'000, kGyroscopeScale = 4'000;
  gyroscope_switch_.init<&Bmi284tc::enter_gyroscope_state>(this, main);
  if (const IoStatus status = wake(main, program_, results_); status != IoStatus::ok) return status;
  ignore(accelerometer_.setDriverDefaults(32, kWarmUp, kAccelerometerScale, 0));
  ignore(gyroscope_.setDriverDefaults(2000, kGyroscopeScale, 0));
  return IoStatus::ok;
}

IoStatus Bmi284tc::readRegister(u32 number, std::span<std::byte> buffer) {
  return FifoImu::readRegister(number & kRegisterNumberMask, buffer);
}
IoStatus Bmi284tc::writeRegister(u32 number, Bytes data) {
  return FifoImu::writeRegister(number & kRegisterNumberMask, data);
}

// Functions that switch the accelerometer and the gyroscope.

IoStatus Bmi284tc::setPartEnabled(u32 part, bool on) {
  enabled_ = on ? enabled_ | 1u << part : enabled_ & ~(1u << part);
  if (part != HMXImuDriver::kGyroscope) return enable_sensor_part(part, on);
  gyroscope_switch_.set_target_state(on);
  return IoStatus::ok;
}

IoStatus Bmi284tc::enable_sensor_part(u32 part, bool on) {
  const IoStatus status = switchPart(part, on);
  return status != IoStatus::ok || on ? status : configureRates(part, 0, 1, 0, 0);
}

bool Bmi284tc::has_gyroscope_wait_ended() const {
  constexpr u64 kPauseTime = 40'000;
  return waits_since_ && HMX_get_time() - waits_since_ > kPauseTime;
}

void Bmi284tc::enter_gyroscope_state(u32 state) {
  constexpr u64 kPause = 5'000;
  const bool disturbs = !gyroscope_switch_.target_state() && is_part_powered(HMXImuDriver::kAccelerometer);
  switch (state) {
    case kIdle: waits_since_ = 0; return;
    case kRequested: return gyroscope_switch_.request(disturbs ? kWaiting : kSwitching);
    case kWaiting:
      if (!waits_since_) waits_since_ = HMX_get_time();
      if (gyroscope_switch_.target_state() || has_gyroscope_wait_ended())
        return gyroscope_switch_.request(kSwitching);
      return gyroscope_switch_.request(kWaiting, kPause);
    case kSwitching:
      if (disturbs && !has_gyroscope_wait_ended()) return gyroscope_switch_.request(kWaiting, kPause);
      ignore(enable_sensor_part(HMXImuDriver::kGyroscope, gyroscope_switch_.target_state()));
      // If its rates were set before it was switched on, its clients do not have the batch period yet.
      if (gyroscope_.rates.report && std::exchange(notifies_batch_period_, false)) notify_batch_period();
      return gyroscope_switch_.request(kIdle);
    default: KSQ_abort("invalid state %d", state);
  }
}

// Functions that set the sample rates.

IoStatus Bmi284tc::configureRates(u32 part, u32 interval, u32, u32, u32) {
  constexpr u32 kDecimated = 2;
  const CombinedRequests combined = combined_requests([](const InertialSensor&) { return true; });
  if (!combined.interval) return HMX_failure(IoStatus::ok);  // the last client has stopped
  update_sample_intervals();
  const ChipSetting& rate = accelerometer_.lookupInterval(std::max(combined.interval, combined.secondary));
  base_interval_ = rate.value;
  for (u32 each = 0; each < kPartCount; ++each)
    divisors_[each] = sensor(each).requested_mode() == kDecimated ? divisor(sensor(each).rates.requested) : 1;
  const IoStatus status = apply_sample_rates(rate.code, combined.latency);
  if (status == IoStatus::ok && part == HMXImuDriver::kAccelerometer && divisors_[part] != 1)
    accelerometer_.discard_until(HMX_get_time() + 2 * u64{interval});
  return status;
}

// Functions that process samples.

Bmi284tc::Entry Bmi284tc::decode(Bytes entry) const {
  const auto raw = Reader(entry).read<RawFifoEntry>();
  return decode_entry(EntryHeader{raw.header}, raw);
}

void Bmi284tc::printStatus(u32 section, TaggedWriter& out) {
  if (section != 0) return;
  _hmx_tlv_append_end(out << "fifo-ths=" << fifo_.watermark() << " en=" << powered_);
  print_rates(out);
}

namespace {
extern Bmi284tc bmi284tc_driver;
constinit ImuAccelPart accelerometer(bmi284tc_driver);
constinit ImuGyroPartWithController<ImuGyroController> gyroscope(bmi284tc_driver, 1250, 5000);
constinit Bmi284tc bmi284tc_driver(bmi284tc_port, accelerometer, gyroscope);
}  // namespace
SERVICE(bmi284tc, bmi284tc_driver);
SERVICE(bmi284tc_accelerometer, accelerometer);
SERVICE(bmi284tc_gyroscope, gyroscope);

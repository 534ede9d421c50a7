#include "hub/sensors/inertial/bmi262/bmi262.h"

#include <algorithm>

#include "hub/buses/board_ports.h"
#include "hub/framework/board/wake_line.h"
#include "hub/framework/log.h"
#include "hub/framework/services/table.h"
#include "hub/framework/sleep.h"
#include "kernel/host/io_reporting.h"

using namespace bmi262;

namespace {
constexpr u32 kPowerUpTime = 10'000;  // in microseconds

enum Property : u32 {
  kFilterBank = 224,
  kSelfTestIntervals = 240,  // requests sample intervals for tests: pairs of u32 part, u32 interval
};
constexpr u32 kAccelControllerFilterBankProperty = 0x1000'0000;

// Scale of the accelerometer: with a range of R g, one count is R * kAccelerometerScale / 1000 units of 1/65536 g.
constexpr u32 kAccelerometerScale = 2'000;

constexpr u16 kShadowedRegisters[] = {kUnknownSetting11,   kAccelerometerFilter,
                                      kAccelerometerRange, kGyroscopeFilter,
                                      kGyroscopeRange,     kUnknownSetting14,
                                      kDataInterrupt,      kPower,
                                      kDecimation,         kWatermark};
constexpr u16 kDumpedRegisters[] = {0x00, 0x01, 0x15, 0x16, 0x17, 0x18, 0x19, 0x1A, 0x1B, 0x1C, 0x1D, 0x2C};

constexpr ChipSetting kIntervalCodes[] = {{20000, 4}, {10000, 3}, {5000, 2}, {2500, 1}, {1250, 0}};
constexpr u32 kSampleRates[] = {800, 400, 200, 100, 50};
constexpr ChipSetting kFilterCodes[] = {{0, 0x10}, {25, 4}, {50, 3}, {100, 2}, {200, 1}, {400, 0}};
constexpr ChipSetting kGyroscopeRanges[] = {{250, 3}, {500, 2}, {1000, 1}, {2000, 0}};
constexpr ChipSetting kRateDivisorCodes[] = {{2, 0}, {4, 1}, {8, 2}, {16, 3}};

constexpr ChipSetting kWideAccelerometerRanges[] = {{3, 3}, {6, 2}, {13, 1}, {26, 0}};
constexpr ChipSetting kDefaultAccelerometerRanges[] = {{2, 3}, {4, 2}, {8, 1}, {16, 0}};
constexpr ChipSetting kDoubledAccelerometerRanges[] = {{4, 3}, {8, 2}, {16, 1}, {32, 0}};

constexpr u32 kFifoEntrySize = 20, kMaxFifoEntries = 32;
union EntryHeader {
  u8 word = 0;
  Field<u8, 0, 0> temperature;
  Field<u8, 1, 1> acceleration;
  Field<u8, 2, 2> rotation;
  Field<u8, 4, 6> rate;
};
struct RawFifoEntry {
  u8 mark, header;
  std::array<u8, 4> unused;
  s16 temperature;
  std::array<s16, 3> acceleration, rotation;
};
static_assert(sizeof(RawFifoEntry) == kFifoEntrySize);

constexpr ImuModel kModel{
    .fifo = {.number = kFifo, .entry_size = kFifoEntrySize, .max_entries = kMaxFifoEntries, .frames = 2},
    .register_size = 1,
    .watermark = kWatermark,
    .power = kPower,
    .decimation = kDecimation,
    .data_interrupt = kDataInterrupt,
    .shadowed = kShadowedRegisters,
    .dumped = kDumpedRegisters,
    .intervals = kIntervalCodes,
    .rates = kSampleRates,
    .divisors = kRateDivisorCodes,
    .parts = {{{kAccelerometerRange, 3, kDoubledAccelerometerRanges},
               {kAccelerometerFilter, 0x17, kFilterCodes},
               {}},
              {{kGyroscopeRange, 3, kGyroscopeRanges}, {kGyroscopeFilter, 0x17, kFilterCodes}, {}}},
};
}  // namespace

// Functions that identify the chip.

IoStatus Bmi262::readIdentity() {
  constexpr u8 kVariant = 4;
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  HMX_sleep_us(kPowerUpTime);
  const std::pair<u32, u8&> identity[] = {
      {kDeviceId, chip_}, {kManufacturer, manufacturer_}, {kRevision, revision_}};
  for (const auto& [number, value] : identity)
    if (const IoStatus status = readRegister(number, writable_bytes_of(value)); status != IoStatus::ok)
      return status;
  const bool is_there = manufacturer_ == kManufacturerId && (chip_ & ~kVariant) == kBmi262ChipId;
  return is_there ? IoStatus::ok : IoStatus::no_device;
}

IoStatus Bmi262::probe(u32& score) {
  constexpr u32 kFirstChoice = 110;
  const IoStatus status = readIdentity();
  if (status != IoStatus::ok) {
    HMX_log(kLogDebug, "%s::probe -- Probe error=%x, ID=0x%x", name(), static_cast<u32>(status), chip_);
    detach_sensor_parts();
    return status;
  }
  HMX_log(kLogDebug, "%s::probe -- Found device with ID: 0x%x, Manufacture ID: 0x%x, Revision ID: 0x%x",
          name(), chip_, manufacturer_, revision_);
  score = kFirstChoice;
  for (u32 part = 0; part < kPartCount; ++part) {
    sensor(part).record->score = kFirstChoice;
    sensor(part).keepAttachmentsOf(this);
  }
  return IoStatus::ok;
}

ChipSettings Bmi262::accelerometer_ranges() const {
  if (chip_ == kBmi282ChipId || revision_ == kDoubledRangesInRevision33 ||
      revision_ == kDoubledRangesInRevision49)
    return kDoubledAccelerometerRanges;
  return revision_ == kWideRangesInRevision16 ? kWideAccelerometerRanges
                                              : ChipSettings(kDefaultAccelerometerRanges);
}

IoStatus Bmi262::setUpParts(u32 full_scale) {
  constexpr u32 kWarmUp = 10'000, kGyroscopeScale = 3'997;
  ignore(accelerometer_.setDriverDefaults(full_scale, kWarmUp, kAccelerometerScale * full_scale, 0));
  const IoStatus status = gyroscope_.setDriverDefaults(2000, kGyroscopeScale, 0);
  gyroscope_.set_power_hold_callback(
      [](bool is_held) { HMX_board_wake_line_request(kGyroscopeHoldsWakeLine, is_held); });
  return status;
}

IoStatus Bmi262::start(RunLoop& main) {
  constexpr u32 kFullScale = 8;
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  attach_fifo(main, program_, results_);
  HMX_sleep_us(kPowerUpTime);
  own_model.parts[kAccelerometer].range.codes = accelerometer_ranges();
  accelerometer_.set_range_table(accelerometer_ranges());
  if (boot() != IoStatus::ok) {
    detach_sensor_parts();
    return HMX_failure(IoStatus::error);
  }
  for (u32 part = 0; part < kPartCount; ++part) sensor(part).setDeviceInfo(chip_, "Bosch", name(), "0");
  ignore(setUpParts(kFullScale));
  report_counters();
  return IoStatus::ok;
}

// If only the image has restarted, the chip still has its previous interrupts and decimation.
IoStatus Bmi262::boot() {
  const std::pair<u32, u32> settings[] = {
      {kUnknownSetting11, 0x10}, {kAccelerometerFilter, 3},
      {kGyroscopeFilter, 2},     {kGyroscopeRange, 0},
      {kUnknownSetting14, 7},    {kDataInterrupt, 0},
      {kDecimation, 0},          {kWatermark, fifo_.watermark() | kFifoEnableBit}};
  const IoStatus status = registers_.write(settings);
  return status == IoStatus::ok ? status : HMX_failure(status);
}

// Functions that read and write properties of this chip.

IoStatus Bmi262::getProperty(u32 key, Writer& out, Client client) {
  if (key == kFilterBank)
    return accelerometer_.controller->getProperty(kAccelControllerFilterBankProperty, out);
  return FifoImu::getProperty(key, out, client);
}

IoStatus Bmi262::setProperty(u32 key, Bytes data, Client client) {
  switch (key) {
    case kFilterBank: return accelerometer_.controller->setProperty(kAccelControllerFilterBankProperty, data);
    case kSelfTestIntervals: return set_test_intervals(Reader(data));
    default: return FifoImu::setProperty(key, data, client);
  }
}

// Simulates clients for a test. `requests` contains pairs of numbers: a part of the chip, and the interval that a
// client requests from it.
IoStatus Bmi262::set_test_intervals(Reader requests) {
  do {
    const u32 part = requests.read<u32>(), interval = requests.read<u32>();
    if (requests.failed() || part >= kPartCount) return HMX_failure(IoStatus::bad_argument);
    HMX_log(kLogDebug, "Client test: component=%d interval=%d", part, interval);
    ignore(sensor(part).updateReportState(interval, this));
  } while (requests.remaining() >= 2 * sizeof(u32));
  return IoStatus::ok;
}

bool Bmi262::accepts_time_base(const TimeBase::ClockDurations& values) const {
  // The chip's clock is not exact: while it measures 10 ms, between 8 and 12 ms may really pass. These limits are in
  // 1/100 microsecond.
  constexpr u32 kMin = 800'100, kMax = 1'199'999;
  const auto is_likely = [&](u64 value) {
    const u64 product = value * values.percentage;
    return product >= kMin && product <= kMax;
  };
  return is_likely(values.a) && is_likely(values.c);
}

// Selects the accelerometer's range until a calibration arrives. Chips with the newest version of the time base (see
// kTimeBaseProperty) are calibrated for the wide range.
void Bmi262::on_time_base_changed() {
  constexpr u32 kVersionForWideRange = 4, kWideRange = 16;
  FifoImu::on_time_base_changed();
  if (accelerometer_.is_calibrated()) return;
  const bool is_wide = time_base_.version == kVersionForWideRange;
  const u32 range = is_wide ? kWideRange : accelerometer_.full_scale();
  if (accelerometer_.setFullScale(range) == IoStatus::ok)
    accelerometer_.set_uncalibrated_scale(kAccelerometerScale * range);
}

// Functions that control the power and the rates of the chip.

void Bmi262::set_power_bits(ImuPower& power, u32 parts) const {
  power.gyroscope = parts >> kGyroscope & 1;
  power.on = parts && !power.gyroscope;
  // While both sensors are off, the register only contains the bits for the decimation.
  power.rate = parts ? static_cast<u16>(accelerometer_.lookupInterval(base_interval_).code) : u16{0};
}

// Returns the period of the clock that is in use. While only the accelerometer is on, it uses its own clock.
u32 Bmi262::period() const {
  return enabled_ == 1u << kAccelerometer ? time_base_.values.c : time_base_.values.b;
}

// Switches the accelerometer or the gyroscope on or off. Because the chip's clock depends on which of them is on, this
// also updates `a`, the period of the clock in use, which the host can read.
IoStatus Bmi262::setPartEnabled(u32 part, bool on) {
  const IoStatus status = FifoImu::setPartEnabled(part, on);
  if (status != IoStatus::ok) return status;
  time_base_.values.a = period();
  accelerometer_.setScaleFactors(time_base_.values.a, time_base_.values.percentage);
  return status;
}

IoStatus Bmi262::configureRates(u32, u32, u32, u32, u32) {
  constexpr u32 kDecimated = 2;
  const CombinedRequests combined = combined_requests([](const InertialSensor&) { return false; });
  if (!combined.interval) return IoStatus::ok;
  update_sample_intervals();
  const ChipSetting& rate = accelerometer_.lookupInterval(combined.interval);
  base_interval_ = rate.value;
  for (u32 part = 0; part < kPartCount; ++part) {
    const bool leaves_out = chip_ == kBmi282ChipId && sensor(part).requested_mode() == kDecimated;
    divisors_[part] = leaves_out ? divisor(sensor(part).rates.requested) : 1;
  }
  return apply_sample_rates(rate.code,
                            combined.latency ? combined.latency : kMaxFifoEntries * base_interval_);
}

IoStatus Bmi262::readChipState(u32, Writer& out) {
  const ImuPower power{registers_[kPower]};
  const ImuDecimation decimation{registers_[kDecimation]};
  const auto divisor = [](bool is_decimated, u32 code) { return is_decimated ? 2u << code : 0; };
  const std::array<u32, 3> state{power.accelerometer_decimated || power.gyroscope_decimated ? 2u : 1u,
                                 divisor(power.accelerometer_decimated, decimation.accelerometer),
                                 divisor(power.gyroscope_decimated, decimation.gyroscope)};
  return out.remaining() >= sizeof state ? HMX_reply(out, state) : HMX_reply_u32(out, state[0]);
}

u32 Bmi262::scaleSample(u32 part, u32 counts) {
  constexpr std::pair<u32, u32> kScales[] = {{250, 499}, {500, 999}, {1000, 1998}};
  constexpr u32 kMaxScale = 3997;
  if (part != kGyroscope) return FifoImu::scaleSample(part, counts);
  const auto found =
      std::ranges::find(kScales, gyroscope_.calibration_full_scale, &std::pair<u32, u32>::first);
  return static_cast<u32>(u64{counts} * (found == std::end(kScales) ? kMaxScale : found->second) >> 16);
}

// Functions that process samples.

Bmi262::Entry Bmi262::decode(Bytes entry) const {
  const auto raw = Reader(entry).read<RawFifoEntry>();
  Entry decoded = decode_entry(EntryHeader{raw.header}, raw);
  decoded.is_doubtful = raw.mark == kPaddingMarker;
  decoded.is_padding = decoded.is_doubtful && raw.header == kPaddingMarker;
  return decoded;
}

void Bmi262::deliver_entry(const Entry& entry, u64 time, bool is_last) {
  const u32 rate = entry.rate < std::size(kSampleRates) ? entry.rate : 0;
  if (entry.is_doubtful)
    ++invalid_entries_;
  else if (rate != ImuPower{registers_[kPower]}.rate)
    ++surprising_rates_;
  const auto& [acceleration, rotation] = entry.samples;
  if (is_part_enabled(kGyroscope) && rotation.is_valid)
    gyroscope_.processSample(time, temperature_, rotation.counts);
  if (is_part_enabled(kAccelerometer) && acceleration.is_valid) {
    accelerometer_.processSample(time, temperature_, acceleration.counts, is_last);
    accelerometer_.process_stored_events();
  }
}

void Bmi262::notify_sample_time(const DrainedBatch& drained) {
  for_each_enabled_part([&](InertialSensor& sensor, u32) { sensor.notifySampleTime(drained.first_frame); });
}

// Functions that report counters for diagnosis.

void Bmi262::report_counters() {
  const auto add = [](const char* name, u64& counter) {
    const KSQ_ioreport_channel channel{.id = reinterpret_cast<u64>(&counter),
                                       .name = name,
                                       .group = "Carbex_BMI262",
                                       .category = 2,
                                       .unit = 0,
                                       .count = 1,
                                       .kind = kIoReportSimple,
                                       .provider = {},
                                       .context = nullptr};
    ignore(_ksq_ioreport_add_simple(
        &channel, [](void* value) { return *static_cast<u64*>(value); }, &counter));
  };
  add("Mismatch_ODR_Packet_Count", surprising_rates_);
  add("Invalid_Packet_Count", invalid_entries_);
}

void Bmi262::printStatus(u32 section, TaggedWriter& out) {
  if (section != 0) return;
  const auto& [a, b, c, percentage] = time_base_.values;
  out << "cal: v" << time_base_.version << " rate=" << percentage << " accel=" << c << " combo=" << b;
  _hmx_tlv_append_end(out);
  const ImuPower power{registers_[kPower]};
  out << "power-mode=[accel: pm=" << (power.accelerometer_decimated ? 2u : 1u) << ", dc=" << divisors_[0]
      << "], [gyro: pm=" << (power.gyroscope_decimated ? 2u : 1u) << ", dc=" << divisors_[1] << "]";
  _hmx_tlv_append_end(out);
}

namespace {
extern Bmi262 bmi262_driver;
constinit ImuAccelPart accelerometer(bmi262_driver, AccelController::kFixedFilter);
constinit ImuGyroPartWithController<ControllerWithDefaultMode> gyroscope(bmi262_driver);
constinit Bmi262 bmi262_driver(kModel, bmi262_port, accelerometer, gyroscope);
}  // namespace
SERVICE(bmi262, bmi262_driver);
SERVICE(bmi262_accelerometer, accelerometer);
SERVICE(bmi262_gyroscope, gyroscope);

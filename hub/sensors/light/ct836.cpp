#include "hub/sensors/light/ct836.h"

#include <algorithm>

#include "hub/buses/board_ports.h"
#include "hub/framework/log.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/kinds/descriptor.h"
#include "hub/sensors/light/ct836_registers.h"

using namespace ct836;

namespace {
constexpr const char* kName = "CT836";
constexpr u32 kTrigger = 0;  // the sequencer's trigger option for the chip's pin
constexpr HMXSequenceItem kReadSample[] = {set_read_address(kSample), read_bytes(kSampleSize)};
}  // namespace

IoStatus Ct836::modify_register(u32 number, u8 clear, u8 set) {
  u8 value = 0;
  const IoStatus status = read(number, value);
  return status == IoStatus::ok ? write(number, (value & ~clear) | set) : status;
}

// Functions that identify the chip.

IoStatus Ct836::probe(u32&) {
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  port_.configure(HMXRegisterPort::kStreamChannel);
  port_.enable(HMXRegisterPort::kStreamChannel, kTrigger);
  IoStatus status = read(kReadBeforeDeviceId, chip_);
  if (status == IoStatus::ok) status = read(kDeviceId, chip_);
  if (status == IoStatus::ok && (chip_ & kChipIdMask) != kCt836ChipId) status = IoStatus::unsupported;
  HMX_log(kLogDebug, "%s device %sfound.", kName, status == IoStatus::ok ? "" : "NOT ");
  return status;
}

IoStatus Ct836::start(RunLoop& main) {
  samples_.init<&Ct836::handleData, &Ct836::restart>(this);
  samples_.attach(main, port_);
  samples_.arm(kReadSample, IOPeriodicIntr::kMaxStoredFrames, kTrigger);
  has_light_.init<&Ct836::report>(this);
  main.addEventSource(has_light_);
  HMX_event_source_enable(has_light_);
  setDeviceInfo(chip_, "Fyrra", kName, "0");
  // If only this image has restarted, the chip is still measuring.
  ignore(modify_register(kControl, kMeasuringBit, 0));
  return IoStatus::ok;
}

// Functions that operate the chip

IoStatus Ct836::request(u8 mode) {
  HMX_log(kLogDebug, "%s: REQUEST: mode = %d _enabled = %d, _current = %d", kName, mode, is_on_, mode_);
  if (mode != kOff) return mode == mode_ && samples_.is_armed() ? IoStatus::ok : turn_on(mode);
  if (has_clients()) return IoStatus::ok;
  return is_in_burst_ ? IoStatus::error : turn_off();
}

IoStatus Ct836::turn_off() {
  if (!is_on_) return IoStatus::ok;
  mode_ = kOff;
  interval_ = 0;
  updatePowerAccounting(false);
  IoStatus status = modify_register(kControl, kMeasuringBit, 0);
  if (status == IoStatus::ok) status = write(kMode, 0);
  is_on_ = status != IoStatus::ok;
  if (is_on_) ignore_samples();  // restart() tries again
  update_expected_sample_period();
  return status;
}

IoStatus Ct836::turn_on(u8 mode) {
  is_on_ = true;
  mode_ = mode;
  last_lux_ = 0;
  median_.clear();  // the light may have changed while the sensor was off
  updatePowerAccounting(true);
  if (!is_in_burst_) burst_start_ = 0;
  const u32 interval = mode == kBurst ? calibration_.hint_interval : calibration_.reference_interval;
  const IoStatus status = begin(interval);
  if (status == IoStatus::ok) return status;
  // For clients, which may not repeat their requests, restart() tries again.
  if (!has_clients() || is_one_shot_mode_) mode_ = kOff;
  ignore_samples();
  expect_interval(interval);
  return HMX_failure(status);
}

IoStatus Ct836::begin(u32 interval) {
  const bool is_usual = mode_ == kBurst || (mode_ == kMeasuring && !is_factory_mode_);
  if (!is_usual) is_one_shot_mode_ = false;
  if (!samples_.is_armed()) samples_.arm(kReadSample, IOPeriodicIntr::kMaxStoredFrames, kTrigger);
  IoStatus status = is_usual ? write(kUnknownSetting4, 0x11) : IoStatus::ok;
  if (status == IoStatus::ok && is_usual) status = write(kUnknownSetting5, 0x07);
  gain_register_ = static_cast<u8>(kGainBits | (gain_register_ & kRestoreSelectedGainBit) | gain_);
  if (status == IoStatus::ok) status = write(ct836::kGain, gain_register_);
  if (status == IoStatus::ok)
    status = write(kMode, is_one_shot_mode_ ? kOneShotModeValue : kContinuousModeValue);
  if (status == IoStatus::ok) status = setInterval(interval);
  if (status == IoStatus::ok) status = modify_register(kControl, 0, kStartMeasuringBits);
  if (status == IoStatus::ok && is_one_shot_mode_)
    status = HMX_register_write(port_, kMeasureOnceCommand, {});
  return status;
}

// Sets the interval at which samples are expected. It is 0 (none are expected) while the chip is off, and in one-shot
// mode, in which the chip only measures on request.
void Ct836::update_expected_sample_period() {
  samples_.set_expected_period(is_on_ && !is_one_shot_mode_ ? light_measurement_period(period_code_) : 0);
}

// Restarts the chip after it did not answer, because it may have lost its settings. If it is no longer needed, switches
// it off.
void Ct836::restart() {
  IoStatus status = mode_ == kOff ? turn_off() : begin(interval_ / 1000);
  // Until the last sample is read, the chip's pin stays high, and further samples do not trigger the sequencer.
  std::array<std::byte, kSampleSize> unread;
  if (status == IoStatus::ok) status = HMX_register_read(port_, kSample, unread);
  if (status == IoStatus::ok) return;
  ignore_samples();
  ignore(HMX_failure(status));
}

// Must be called if the chip did not answer to a new setting, because its samples may still be measured with the
// previous one. When they are missing, the chip is restarted with all settings.
void Ct836::ignore_samples() {
  if (!is_one_shot_mode_) samples_.disarm();
}

IoStatus Ct836::setInterval(u32 interval) {
  const IoStatus status = write(kMeasurementPeriod, light_measurement_period_code(interval));
  if (status != IoStatus::ok) ignore_samples();
  handleData();  // a waiting sample was measured with the previous period
  expect_interval(interval);
  return status;
}

void Ct836::expect_interval(u32 interval) {
  constexpr u8 kLongestPeriodCode = 1;
  period_code_ = light_measurement_period_code(interval);
  interval_ = std::min(interval * 1000, light_measurement_period(kLongestPeriodCode));
  update_expected_sample_period();
}

// Starts a burst of measurements: the display may be needed soon, and its brightness has to match the light.
void Ct836::wakeHint() {
  if (!is_calibrated_ || is_in_burst_ || mode_ != kOff) return;
  is_in_burst_ = true;
  burst_start_ = HMX_get_time();
  is_in_burst_ = request(kBurst) == IoStatus::ok;
}

void Ct836::end_burst() {
  constexpr u64 kLength = 1'000'000;
  is_in_burst_ = false;
  if (!burst_start_ || sample_time_ < burst_start_ + kLength) return;
  burst_start_ = 0;
  ignore(request(kOff));  // has no effect if the sensor has clients now
}

// Functions that process readings.

bool Ct836::handleData() {
  std::array<std::byte, kSampleSize> sample;
  for (u64 time; samples_.pop_frame(sample, time);) computeLux(time, sample);
  return true;
}

void Ct836::computeLux(u64 time, Bytes sample) {
  Reader reader(sample.subspan(1));
  sample_time_ = time;
  light_.channels = Reader(sample.subspan(1)).read<u32>();
  if (!is_calibrated_) {
    light_.lux = 0;
    if (is_factory_mode_) has_light_.signal();
    return;
  }
  const LightLevel level = compute_light_level(
      calibration_, {reader.read<std::array<u16, 2>>(), period_code_, gain_, gain_register_});
  const auto thousandths = [](float scale) { return static_cast<int>(scale * 1000); };
  ALS_LOG("ch0Scale=%d/1000 ch1Scale=%d/1000 intScale=%d/1000 rawLux=%d", thousandths(level.gain_scales[0]),
          thousandths(level.gain_scales[1]), thousandths(level.time_scale), level.lux);
  ALS_LOG("referenceGain=%d actualGain=%d ags=%d", calibration_.reference_gain, level.gain,
          level.has_switched_gain);
  constexpr u32 kDim = 6554;
  if (level.lux < kDim && level.has_switched_gain) {
    gain_register_ |= kRestoreSelectedGainBit;
    ignore(write(ct836::kGain, gain_register_));
  }
  light_.lux = static_cast<u16>(std::min(level.lux, 0xFFFFu));
  has_light_.signal();
}

void Ct836::report() {
  if (const auto crosstalk = std::exchange(new_crosstalk_, {})) {
    local_crosstalk_.add(crosstalk->factors, crosstalk->time);
    return;
  }
  subtract_display_light();
  HMX_light_sample light = crosstalk_mode_ == kLocalCorrectionMode ? median_.add(light_, last_lux_) : light_;
  if (override_.is_active()) light.lux = static_cast<u16>(std::clamp(override_.lux(), 0.0f, 65535.0f));
  last_lux_ = light.lux;
  publish(sample_time_, light);
  end_burst();
}

// Removes the display's light from the measured value.
void Ct836::subtract_display_light() {
  const u64 start = sample_time_ - std::min<u64>(interval_, sample_time_);
  if (crosstalk_) {
    const LightCrosstalk::CrosstalkRequest window{light_.channels, light_.lux, 0, HMX_us_to_ticks(start),
                                                  HMX_us_to_ticks(sample_time_)};
    HMX_light_sample answer{};
    Writer out(std::span(reinterpret_cast<u8*>(&answer), sizeof answer));
    if (crosstalk_->processCommand(LightCrosstalk::kApplyCrosstalkCorrection, bytes_of(window), out) ==
        IoStatus::ok)
      light_.lux = answer.lux;
    corrected_.lux = light_.lux;
  } else if (crosstalk_mode_ == kLocalCorrectionMode) {
    constexpr float kScale = 583;
    const auto [a, b] = local_crosstalk_.pop_average(start * 1000, sample_time_ * 1000);
    light_.lux -= static_cast<u16>(std::clamp(a * b / kScale, 0.0f, static_cast<float>(light_.lux)));
  }
}

// Functions that read and write properties of this chip.

IoStatus Ct836::applyCalibration(Bytes record) {
  constexpr float kMaxCover = 10;
  if (record.size() != sizeof calibration_) return HMX_failure(IoStatus::bad_argument);
  const bool is_measuring = mode_ != kOff;  // for another client
  if (is_measuring) {
    ignore(modify_register(kControl, kMeasuringBit, 0));
    handleData();  // a waiting sample was measured with the previous gain
  }
  calibration_ = Reader(record).read<LightCalibration>();
  if (!(calibration_.cover <= kMaxCover)) calibration_.cover = 0;
  gain_ = gain_register_ = calibration_.reference_gain & 3;
  is_calibrated_ = true;
  if (is_measuring) restart();
  return IoStatus::ok;
}

IoStatus Ct836::getProperty(u32 key, Writer& out, Client client) {
  switch (key) {
    case kLightCalibration: return IoStatus::ok;
    case kGainControl: return HMX_reply(out, is_factory_mode_);
    case kLightConstant30: return HMX_reply_u32(out, 1);
    case kLightConstant46: return HMX_reply_u32(out, 5);
    case kOneShotMode: return HMX_reply(out, is_one_shot_mode_);
    case kRequestedMode: return HMX_reply(out, mode_);
    case kCorrectedLight:
      return out.remaining() < sizeof corrected_ ? IoStatus::ok : HMX_reply(out, corrected_);
    default: return AmbientLight::getProperty(key, out, client);
  }
}

// Sets the interval of a client. The primary client sends milliseconds (u16), other clients microseconds (u32). 0
// stops the sensor for this client; any client may send it with two or four bytes.
IoStatus Ct836::handle_client_interval(Client client, Bytes data) {
  Reader reader(data);
  if (is_primary_client(client)) {
    const bool is_end = std::ranges::all_of(data, [](std::byte byte) { return byte == std::byte{}; });
    if (data.size() != sizeof(u16) && !is_end) return IoStatus::ok;
    const u16 interval = is_end ? 0 : reader.read<u16>();
    primaryActive = interval;
    if (!interval) return has_clients() ? IoStatus::ok : request(kOff);
    ALS_LOG("Setting report interval=%u", interval);
    const bool is_measuring = mode_ != kOff && samples_.is_armed();
    const IoStatus status = is_measuring ? IoStatus::ok : request(kMeasuring);
    if (status == IoStatus::ok) return setInterval(interval);
    expect_interval(interval);  // restart() uses this interval
    return status;
  }
  const u32 interval = data.size() == sizeof(u16) ? reader.read<u16>() : reader.read<u32>();
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  if (const IoStatus status = set_client_interval(client, interval); status != IoStatus::ok) return status;
  if (!interval) return has_clients() ? IoStatus::ok : request(kOff);
  return mode_ == kOff ? request(kMeasuring) : IoStatus::ok;
}

IoStatus Ct836::set_one_shot_mode(bool on) {
  if (is_one_shot_mode_ == on) return IoStatus::ok;
  const IoStatus status = on ? write(kMode, kOneShotBit) : modify_register(kMode, kOneShotBit, 0);
  if (status != IoStatus::ok) return status;
  is_one_shot_mode_ = on;
  update_expected_sample_period();
  return status;
}

IoStatus Ct836::start_one_shot_measurement() {
  constexpr u8 kOneMode = 0x4B, kOtherMode = 0x4D;
  u8 mode = 0;
  const IoStatus status = read(kMode, mode);
  const bool may_start = (mode & kOneMode) == kOneMode || (mode & kOtherMode) == kOtherMode;
  return status == IoStatus::ok && may_start ? HMX_register_write(port_, kMeasureOnceCommand, {}) : status;
}

IoStatus Ct836::set_gain(Bytes data) {
  if (data.size() != sizeof(u32)) return HMX_failure(IoStatus::bad_argument);
  constexpr u8 kCodes[] = {3, 0, 1, 1, 2};  // codes of the chip for the gains 0 to 3, and for higher ones
  const u32 gain = Reader(data).read<u32>();
  gain_ = kCodes[std::min<u64>(gain, std::size(kCodes) - 1)];
  ALS_LOG("Setting gain=%u", gain_);
  gain_register_ = static_cast<u8>((gain_register_ & ~3) | gain_);
  const IoStatus status = write(ct836::kGain, gain_register_);
  if (status != IoStatus::ok) ignore_samples();
  return status;
}

IoStatus Ct836::set_crosstalk_mode(Bytes data, Client client) {
  if (data.size() != sizeof crosstalk_mode_) return HMX_failure(IoStatus::bad_argument);
  crosstalk_mode_ = Reader(data).read<u32>();
  median_.clear();
  return crosstalk_ ? crosstalk_->setProperty(LightCrosstalk::kCrosstalkEnabledProperty, data, client)
                    : IoStatus::ok;
}

IoStatus Ct836::setProperty(u32 key, Bytes data, Client client) {
  if (data.empty()) return HMX_failure(IoStatus::bad_argument);
  Reader reader(data);
  const u8 value = static_cast<u8>(std::to_integer<u8>(data[0]));
  switch (key) {
    case kReportInterval: return handle_client_interval(client, data);
    case kLightRawMode:
      ALS_LOG("Setting raw=%d", value);
      rawMode = value;
      return IoStatus::ok;
    case kGainControl:
      ALS_LOG("Setting factory/test mode=%d", value);
      is_factory_mode_ = value;
      return IoStatus::ok;
    case kOneShotMode: return set_one_shot_mode(value);
    case kStartOneShot: return start_one_shot_measurement();
    case kRequestedMode:
      if (is_primary_client(client)) primaryActive = value;
      return request(value);
    case kCrosstalkMode: return set_crosstalk_mode(data, client);
    case kUnknownSetting4Byte: {
      if (data.size() != 1) return HMX_failure(IoStatus::bad_argument);
      const IoStatus status = write(kUnknownSetting4, value);
      return status == IoStatus::ok ? write(kUnknownSetting5, 0x07) : status;
    }
    case kGain: return set_gain(data);
    case kLocalCrosstalk: {
      const auto crosstalk = reader.read<LocalCrosstalk>();
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      new_crosstalk_ = crosstalk;
      has_light_.signal();
      return IoStatus::ok;
    }
    default: return AmbientLight::setProperty(key, data, client);
  }
}

IoStatus Ct836::processCommand(u32 code, Bytes data, Writer& out) {
  enum Command : u32 { kReadRegisters = 2, kWriteRegisters = 3 };
  constexpr u8 kMax = 128;
  if (code != kReadRegisters && code != kWriteRegisters) return AmbientLight::processCommand(code, data, out);
  Reader reader(data);
  const auto [number, unused, count] = reader.read<std::array<u8, 3>>();
  if (reader.failed() || count > kMax) return HMX_failure(IoStatus::bad_argument);
  if (code == kWriteRegisters) {
    const Bytes values = reader.read_bytes(count);
    return reader.failed() ? HMX_failure(IoStatus::bad_argument) : HMX_register_write(port_, number, values);
  }
  if (out.remaining() < count) return HMX_failure(IoStatus::bad_argument);
  const IoStatus status =
      HMX_register_read(port_, number, std::as_writable_bytes(out.free_space().first(count)));
  if (status == IoStatus::ok) out.skip(count);
  return status;
}

IoStatus Ct836::getReportDescriptor(Writer& out) {
  ALS_LOG("%s\n", "getReportDescriptor");
  return HMX_reply(
      out, sensor_descriptor(kSensorUsagePage, kLightUsage, sizeof(HMX_light_sample), HidInputType::array));
}

namespace {
constinit Ct836 ct836_sensor(light_sensor_port, &light_crosstalk);
}
SERVICE(light, ct836_sensor);

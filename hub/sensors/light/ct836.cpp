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
  has_light_.init<&Ct836::report>(this);
  main.addEventSource(has_light_);
  HMX_event_source_enable(has_light_);
  setDeviceInfo(chip_, "Fyrra", kName, "0");
  // If only this image has restarted, the chip is still measuring.
  ignore(write_all_settings());
  return IoStatus::ok;
}

// Functions that operate the chip

IoStatus Ct836::request(u8 mode) {
  HMX_log(kLogDebug, "%s: REQUEST: mode = %d _enabled = %d, _current = %d", kName, mode, mode_ != kOff,
          mode_);
  if (mode == kOff && has_clients()) return IoStatus::ok;
  if (mode == kOff && is_burst_starting()) return IoStatus::error;
  if (mode == mode_ && has_requested_settings()) return IoStatus::ok;
  mode_ = mode;
  interval_ = mode == kBurst ? calibration_.hint_interval : calibration_.reference_interval;
  if (!is_burst_starting()) burst_start_ = 0;
  last_lux_ = 0;
  median_.clear();  // the light may change while the sensor is off
  updatePowerAccounting(mode != kOff);
  return write_all_settings();
}

// Writes a setting that has changed. If the chip did not answer the previous change, writes all settings.
IoStatus Ct836::write_setting(u32 number, u32 value) {
  return has_requested_settings() ? complete_change(write(number, value)) : write_all_settings();
}

IoStatus Ct836::write_all_settings() {
  IoStatus status = mode_ == kOff ? stop_measuring() : start_measuring();
  if (status == IoStatus::ok && !has_requested_settings()) {
    // The last sample may have been measured with other settings. Until it is read, the chip's pin stays high, and
    // further samples do not trigger the sequencer.
    std::array<std::byte, kSampleSize> ignored;
    status = HMX_register_read(port_, kSample, ignored);
    samples_.arm(kReadSample, IOPeriodicIntr::kMaxStoredFrames, kTrigger);
  }
  return complete_change(status);
}

// Must be called after settings were written. If the chip did not answer, its samples are ignored, because they may be
// measured with other settings. When they are missing, restart() writes all settings again.
IoStatus Ct836::complete_change(IoStatus status) {
  if (status != IoStatus::ok) samples_.disarm();
  handleData();  // a waiting sample was measured with the previous settings
  sample_gain_register_ = gain_register_;
  sample_period_code_ = light_measurement_period_code(interval_);
  // No samples are expected while the chip is off, and in one-shot mode, in which it only measures on request.
  const bool is_regular = mode_ != kOff && !is_one_shot_mode_;
  samples_.set_expected_period(
      is_regular || !has_requested_settings() ? light_measurement_period(sample_period_code_) : 0);
  return status == IoStatus::ok ? status : HMX_failure(status);
}

IoStatus Ct836::stop_measuring() {
  const IoStatus status = modify_register(kControl, kMeasuringBit, 0);
  return status == IoStatus::ok ? write(kMode, 0) : status;
}

IoStatus Ct836::start_measuring() {
  const bool is_usual = mode_ == kBurst || (mode_ == kMeasuring && !is_factory_mode_);
  if (!is_usual) is_one_shot_mode_ = false;
  gain_register_ |= kGainBits;
  IoStatus status = is_usual ? write(kUnknownSetting4, 0x11) : IoStatus::ok;
  if (status == IoStatus::ok && is_usual) status = write(kUnknownSetting5, 0x07);
  if (status == IoStatus::ok) status = write(ct836::kGain, gain_register_);
  if (status == IoStatus::ok)
    status = write(kMode, is_one_shot_mode_ ? kOneShotModeValue : kContinuousModeValue);
  if (status == IoStatus::ok) status = write(kMeasurementPeriod, light_measurement_period_code(interval_));
  if (status == IoStatus::ok) status = modify_register(kControl, 0, kStartMeasuringBits);
  if (status == IoStatus::ok && is_one_shot_mode_)
    status = HMX_register_write(port_, kMeasureOnceCommand, {});
  return status;
}

// Called when samples are missing, because the chip did not answer or has lost its settings.
void Ct836::restart() {
  samples_.disarm();
  ignore(write_all_settings());
}

u32 Ct836::currentInterval() {
  constexpr u8 kLongestPeriodCode = 1;
  return std::min(interval_ * 1000, light_measurement_period(kLongestPeriodCode));
}

IoStatus Ct836::setInterval(u32 interval) {
  interval_ = interval;
  return write_setting(kMeasurementPeriod, light_measurement_period_code(interval));
}

// Starts a burst of measurements: the display may be needed soon, and its brightness has to match the light.
void Ct836::wakeHint() {
  if (!is_calibrated_ || mode_ != kOff) return;
  burst_start_ = HMX_get_time();
  if (request(kBurst) != IoStatus::ok) end_burst();  // the next hint tries again
}

void Ct836::end_burst() {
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
      calibration_, {reader.read<std::array<u16, 2>>(), sample_period_code_, sample_gain_register_});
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
  constexpr u64 kBurstLength = 1'000'000;
  if (burst_start_ && sample_time_ >= burst_start_ + kBurstLength) end_burst();
}

// Removes the display's light from the measured value.
void Ct836::subtract_display_light() {
  const u64 start = sample_time_ - std::min<u64>(currentInterval(), sample_time_);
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
  if (is_measuring)
    ignore(modify_register(kControl, kMeasuringBit, 0));  // stops measuring with the previous gain
  calibration_ = Reader(record).read<LightCalibration>();
  if (!(calibration_.cover <= kMaxCover)) calibration_.cover = 0;
  gain_register_ = calibration_.reference_gain & kGainMask;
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
    if (mode_ == kOff) ignore(request(kMeasuring));  // after a failure, setInterval() tries again
    return setInterval(interval);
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
  return complete_change(status);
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
  const u8 code = kCodes[std::min<u64>(gain, std::size(kCodes) - 1)];
  ALS_LOG("Setting gain=%u", code);
  gain_register_ = static_cast<u8>((gain_register_ & ~kGainMask) | code);
  return write_setting(ct836::kGain, gain_register_);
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

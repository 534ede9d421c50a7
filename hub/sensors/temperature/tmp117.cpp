#include "hub/sensors/temperature/tmp117.h"

#include <algorithm>

#include "hub/buses/board_ports.h"
#include "hub/framework/services/table.h"
#include "hub/framework/sleep.h"
#include "hub/sensors/kinds/descriptor.h"

namespace {
constexpr u16 kTmp117ChipId = 0x117;
constexpr u16 kDumpedRegisters[] = {0x00, 0x01, 0x02, 0x03, 0x07, 0x0F};

void pass_to_controller(void* sensor, const SensorReport& report) {
  static_cast<FervonSensor*>(sensor)->controller->deliverReport(report, false, 0);
}
}  // namespace

// Functions that identify the chip and change its settings.

IoStatus Tmp117::set_mode(u16 mode) {
  Configuration wanted = configuration_;
  wanted.mode = mode;
  const IoStatus status = write(kConfiguration, wanted.word);
  if (status != IoStatus::ok) return HMX_failure(status);
  configuration_.word = wanted.word;
  return status;
}

// Stops measuring and restarts the chip. Its settings memory is unlocked meanwhile, so that it stores the stopped mode;
// otherwise, the stored settings could make the chip measure continuously.
IoStatus Tmp117::reset() {
  constexpr u16 kUnlocked = 1 << 15;
  constexpr u32 kResetTime = 2000;
  IoStatus status = read_configuration();
  if (status == IoStatus::ok) status = set_mode(kShutdown);
  u16 lock = 0;
  if (status == IoStatus::ok) status = read(kUnlock, lock);
  if (status == IoStatus::ok) status = write(kUnlock, lock | kUnlocked);
  Configuration restart = configuration_;
  restart.soft_reset = 1;
  if (status == IoStatus::ok) status = write(kConfiguration, restart.word);
  if (status != IoStatus::ok) return status;
  HMX_sleep_us(kResetTime);
  status = read(kUnlock, lock);
  return status == IoStatus::ok ? write(kUnlock, lock & ~kUnlocked) : status;
}

IoStatus Tmp117::probe(u32&) {
  constexpr u32 kPowerUp = 1500;
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  if (const IoStatus status = reset(); status != IoStatus::ok) ignore(HMX_failure(status));
  HMX_sleep_us(kPowerUp);
  u16 chip = 0;
  IoStatus status = read(kDeviceId, chip);
  if (status == IoStatus::ok && chip != kTmp117ChipId) status = IoStatus::no_device;
  HMX_log(kLogDebug, "%s device %sfound.", "TMP117", status == IoStatus::ok ? "" : "NOT ");
  if (status == IoStatus::ok) {
    HMX_log(kLogDebug, "%s::probe -- Found device with ID: MfgID: 0x%x, ChipID: 0x%x", "TMP117", 0, chip);
    return status;
  }
  HMX_log(kLogDebug, "%s::probe -- Probe error=%x, MfgID: 0x%x, ChipID: 0x%x", "TMP117",
          static_cast<u32>(status), 0, chip);
  return HMX_failure(status);
}

IoStatus Tmp117::start(RunLoop& main) {
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  configuration_.averaging = 0;
  if (const IoStatus status = set_mode(kOneShot); status != IoStatus::ok) return status;
  setDeviceInfo(0, "Texas Instruments", "TMP117", "0");
  setReportSink(pass_to_controller, this);
  timer_.init<&Tmp117::read_sample>(this);
  main.addEventSource(timer_);
  const IoStatus status = read_configuration();
  return status == IoStatus::ok ? set_mode(kShutdown) : HMX_failure(status);
}

// Functions that operate the chip

IoStatus Tmp117::setEnabled(bool on) {
  if (on) return set_mode(kOneShot);
  timer_.stop();
  is_armed_ = false;
  return set_mode(kShutdown);
}

u32 Tmp117::roundInterval(u32 interval) {
  constexpr u32 kConversion = 17'500;  // maximum duration of a measurement without averaging, in microseconds
  return interval ? std::max(interval, kConversion) : 0;
}

IoStatus Tmp117::configureRate(u32 interval, u32, u32, u32) {
  if (is_armed_ && interval == rates.report) return IoStatus::ok;
  notifyStateChange(interval, interval, kSingleSamples);
  timer_.signal_every(interval);
  is_armed_ = true;
  return IoStatus::ok;
}

// Reads the result of a measurement. Reading the configuration register clears its ready flag, so if another client
// reads this register for diagnosis, a measurement can be lost.
void Tmp117::read_sample() {
  const u64 now = HMX_get_time();
  if (const IoStatus status = read_configuration(); status != IoStatus::ok) {
    ignore(HMX_failure(status));
    return;
  }
  if (!configuration_.ready && configuration_.mode == kOneShot) return;  // `timer_` calls this function again
  if (configuration_.ready) {
    s16 counts = 0;
    const IoStatus status = readRegisters(kResult, writable_bytes_of(counts));
    if (status == IoStatus::ok)
      publish(counts, now);
    else
      ignore(HMX_failure(status));
  }
  configuration_.averaging = 0;  // after a power loss, the chip averages several measurements
  ignore(set_mode(kOneShot));
}

void Tmp117::publish(s16 counts, u64 time) {
  constexpr s16 kNothingMeasured = -0x8000;  // the chip has restarted since the conversion
  constexpr s32 kCount = 1 << 9;             // value of one count (1/128 degree) with 16 fractional bits
  if (counts == kNothingMeasured) return;
  if (!shouldEmit(time)) return;
  last_sample_time = time;
  const HMX_temperature_sample sample{.number = static_cast<u16>(sample_counter()),
                                      .temperature = (counts - calibration_.offset) * kCount,
                                      .time = time};
  submitReport({kSensorData, time, sample_counter(), sample});
}

// Functions that read and write properties of this chip.

IoStatus Tmp117::getProperty(u32 key, Writer& out, Client client) {
  return key == kCalibration ? HMX_reply(out, calibration_) : FervonSensor::getProperty(key, out, client);
}

IoStatus Tmp117::setProperty(u32 key, Bytes data, Client client) {
  IoStatus status = key == kCalibration ? calibrate(data) : IoStatus::ok;
  if (status == IoStatus::ok) status = FervonSensor::setProperty(key, data, client);
  if (status == IoStatus::bad_argument) HMX_log(kLogError, "Selq key has incompatible size and/or version");
  const bool is_ours_alone = key == kCalibration && status == IoStatus::unsupported;
  return is_ours_alone ? IoStatus::ok : status;
}
IoStatus Tmp117::calibrate(Bytes data) {
  const auto record = Reader(data).read<Calibration>();
  if (data.size() != sizeof record || record.version != 1) return HMX_failure(IoStatus::bad_argument);
  calibration_ = record;
  return IoStatus::ok;
}

IoStatus Tmp117::getReportDescriptor(Writer& out) {
  return HMX_reply(out,
                   sensor_descriptor(kSensorUsagePage, kTemperatureUsage, sizeof(HMX_temperature_sample)));
}
bool Tmp117::matchesUsage(u32 page, u32 usage) {
  return page == kSensorUsagePage && usage == kTemperatureUsage;
}

IoStatus Tmp117::readChipInterval(u32& interval) {
  interval = rates.report;
  return IoStatus::ok;
}
IoStatus Tmp117::readChipState(Writer& out) { return HMX_reply_u32(out, state()); }
RegisterList Tmp117::getRegisterList() { return {kDumpedRegisters, sizeof(u16)}; }

namespace {
constinit Tmp117 package_sensor(package_temperature_port), radio_sensor(radio_temperature_port);
}  // namespace
SERVICE(package_temperature, package_sensor);
SERVICE(radio_temperature, radio_sensor);

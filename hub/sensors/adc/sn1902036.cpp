#include "hub/sensors/adc/sn1902036.h"

#include "hub/buses/board_ports.h"
#include "hub/framework/patches.h"
#include "hub/framework/services/table.h"
#include "hub/framework/sleep.h"

using namespace sn1902036;

namespace {
constexpr const char* kName = "SN1902036";
constexpr u16 kDumpedRegisters[] = {kResult, kConfiguration, kLowThreshold, kHighThreshold};
constexpr u32 kMaxCounts = 32768;
constexpr u64 kMaxFullScale = 6144;
constexpr float kMaxLsbMicrovolts = 187.5f;

constexpr ChipSetting kFullScales[] = {{6144, 0}, {4096, 1}, {2048, 2}, {1024, 3}, {512, 4}, {256, 5}};
constexpr ChipSetting kIntervalCodes[] = {{125'000, 0}, {62'500, 1}, {31'250, 2}, {15'625, 3},
                                          {7'812, 4},   {4'000, 5},  {2'105, 6},  {1'162, 7}};
constexpr HMXSequenceItem kReadResult[] = {set_write_address(kResult), read_bytes(sizeof(HMX_adc_sample))};
}  // namespace

// Always writes all settings, because the chip may not have answered before.
IoStatus SN1902036::configure() {
  const IoStatus status = write(kConfiguration, configuration_.word);
  return status == IoStatus::ok ? status : HMX_failure(status);
}

// Functions that check whether the converter is enabled and present.

IoStatus SN1902036::init(RunLoop&) {
  if (hub_patch_converter.read<u8>() >= 1) return IoStatus::ok;
  HMX_log(kLogDebug, "Coex ADC disabled!");
  return IoStatus::unsupported;
}

IoStatus SN1902036::probe(u32&) {
  constexpr u32 kPowerUp = 10'000;
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  port_.configure(HMXRegisterPort::kStreamChannel);
  port_.enable(HMXRegisterPort::kStreamChannel, 0);
  // If only this image has restarted, the converter still has its previous settings.
  ignore(write(kConfiguration, u16{Configuration::kResetValue}));
  HMX_sleep_us(kPowerUp);
  u16 chip = 0;
  IoStatus status = read(kConfiguration, chip);
  if (status == IoStatus::ok && chip != Configuration::kResetValue) status = IoStatus::no_device;
  HMX_log(kLogDebug, "%s device %sfound.", kName, status == IoStatus::ok ? "" : "NOT ");
  if (status == IoStatus::ok)
    HMX_log(kLogDebug, "%s::probe -- Found device with ID: MfgID: 0x%x, ChipID: 0x%x", kName, 0, chip);
  else
    HMX_log(kLogDebug, "%s::probe -- Probe error=%x, MfgID: 0x%x, ChipID: 0x%x", kName,
            static_cast<u32>(status), 0, chip);
  return status;
}

IoStatus SN1902036::start(RunLoop& main) {
  constexpr u32 kWithoutCalibration = 2;
  conversions_.init<&SN1902036::drain, &SN1902036::restart>(this);
  conversions_.attach(main, port_);
  set_interval_table(kIntervalCodes);
  set_delivery_of_uncalibrated_samples(kWithoutCalibration);
  setDeviceInfo(0, "Texas Instruments", kName, "0");
  return write_thresholds();
}

// Writes special values to the threshold registers, with which the chip signals the end of each conversion on its pin
// instead of comparing the results.
IoStatus SN1902036::write_thresholds() {
  IoStatus status = write(kLowThreshold, 0);
  if (status == IoStatus::ok) status = write(kHighThreshold, 0x8000);
  return status == IoStatus::ok ? status : HMX_failure(status);
}

// Functions that operate the chip.

IoStatus SN1902036::setEnabled(bool on) {
  constexpr u16 kOff = 3;
  configuration_.single_shot = !on;
  configuration_.comparator = on ? 0 : kOff;
  if (on) {
    if (const IoStatus status = write_thresholds(); status != IoStatus::ok) return status;
    conversions_.arm(kReadResult, 1, 0);
    return configure();
  }
  const IoStatus status = configure();
  conversions_.set_expected_period(0);
  conversions_.disarm();
  port_.flush();
  port_.disable(HMXRegisterPort::kStreamChannel);
  return status;
}

IoStatus SN1902036::configureRate(u32 interval, u32, u32, u32) {
  const ChipSetting& rate = lookupInterval(interval);
  configuration_.rate = static_cast<u16>(rate.code);
  if (rate.value != rates.report)
    if (const IoStatus status = configure(); status != IoStatus::ok) return status;
  conversions_.set_expected_period(rate.value);
  notify_clients_of_interval(rate.value);
  return IoStatus::ok;
}

// Configures the chip again after it did not answer, because it may have lost its settings.
void SN1902036::restart() { ignore(setEnabled(true)); }

void SN1902036::select_input(const VirtualChannel& channel) {
  configuration_.input = channel.input;
  configuration_.gain = static_cast<u16>(HMX_interval_table_floor(kFullScales, channel.full_scale).code);
}

bool SN1902036::drain() {
  HMX_adc_sample sample = 0;
  for (u64 time; conversions_.pop_frame(writable_bytes_of(sample), time);) {
    if (!shouldEmit(time)) continue;
    last_sample_time = time;
    controller->deliverReport({kSensorData, time, sample_counter(), sample}, false, 0);
  }
  return true;
}

// Functions that read and write the converter's properties.

IoStatus SN1902036::getProperty(u32 key, Writer& out, Client client) {
  switch (key) {
    case kAdcMaxCounts: return HMX_reply(out, kMaxCounts);
    case kAdcMaxFullScale: return HMX_reply(out, kMaxFullScale);
    case kAdcMaxLsbMicrovolts: return HMX_reply(out, kMaxLsbMicrovolts);
    default: return ADCScheduler::getProperty(key, out, client);
  }
}
RegisterList SN1902036::getRegisterList() { return {kDumpedRegisters, sizeof(u16)}; }

namespace {
constinit ADCScheduler::VirtualChannel channels[] = {
    {.input = 3, .name = "disp-channel", .full_scale = 2048},
    {.input = 0, .name = "batt-channel", .full_scale = 2048}};
constinit SN1902036 converter(adc_port, channels);
}  // namespace
SERVICE(adc, converter);

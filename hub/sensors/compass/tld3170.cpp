#include "hub/sensors/compass/tld3170.h"

#include "hub/buses/board_ports.h"
#include "hub/framework/services/table.h"
#include "hub/framework/sleep.h"
#include "hub/sensors/adc/protocol.h"
#include "hub/sensors/compass/fixed_point.h"
#include "kernel/power/power.h"

using namespace compass;

namespace {
constexpr u32 kStartSettleTime = 21'500, kStopDelay = 2'000, kModeSettleTime = 24'500;  // in microseconds

bool is_host_awake() { return KSQ_power_remote_state() == KSQ_POWER_ON; }
}  // namespace

constexpr Magnetometer::Model Tld3170::kModel{.name = "TLD3170TE00",
                                              .vendor = "TDK",
                                              .product = "TLD3170",
                                              .version = "TLD3170TE00",
                                              .identity = 0x44,
                                              .other_identity = 0xE3,
                                              .fifo = kFifoStatus,
                                              .status = 2,
                                              .temperature_step = 409,
                                              .temperature_at_0 = 25 << 16,
                                              .logs_tag = false};

IoStatus Tld3170::write_register_and_wait(u32 number, u32 value) {
  constexpr u32 kSettling = 30;
  const IoStatus status = write(number, value);
  HMX_sleep_us(kSettling);
  return status;
}

// Functions that start the chip.

IoStatus Tld3170::write_initial_settings() {
  const IoStatus status = write_register_and_wait(kUnknownSetting14, 7);
  return status == IoStatus::ok ? write_register_and_wait(kUnknownSetting15, 4) : status;
}
IoStatus Tld3170::write_final_settings() {
  constexpr std::pair<u32, u32> kSettings[] = {{0x7F, 0xC7}, {0x7D, 0x12}, {0x7E, 0x80}, {0x7F, 0x00}};
  for (const auto& [number, value] : kSettings)
    if (const IoStatus status = write(number, value); status != IoStatus::ok) return status;
  return IoStatus::ok;
}
IoStatus Tld3170::write_settings() {
  const IoStatus status = write_initial_settings();
  return status == IoStatus::ok ? write_final_settings() : status;
}

IoStatus Tld3170::initialize() {
  IoStatus status = write_initial_settings();
  if (status == IoStatus::ok) status = write_register_and_wait(kFifoControl, fifo_control_value());
  if (status != IoStatus::ok) return status;
  control_.word = kPreservedBits;
  sensitivity_ = 0.075f;
  status = write_control();
  has_coarse_steps_ = status == IoStatus::ok;
  return status;
}

IoStatus Tld3170::begin_measuring() {
  if (const IoStatus status = write_final_settings(); status != IoStatus::ok) return status;
  if (const IoStatus status = write_register_and_wait(kFifoControl, fifo_control_value());
      status != IoStatus::ok)
    return status;
  control_.word &= 0xF0;
  control_.rate = expected_rate_;
  control_.mode = kBatchMode;
  return write_control();
}

IoStatus Tld3170::enter_idle(u8 kept_bits) {
  control_.word &= kept_bits;
  const IoStatus status = write_control();
  discard_samples_for(kStopDelay);
  ignore(write_register_and_wait(kFifoControl, watermark_ & kWatermarkMask));
  ignore(write_register_and_wait(kFifoControl, fifo_control_value()));
  discard_previous_sample();
  return status == IoStatus::ok ? status : HMX_failure(status);
}

IoStatus Tld3170::wake() {
  IoStatus status = initialize();
  if (status == IoStatus::ok) status = begin_measuring();
  if (status == IoStatus::ok) ignore(enter_idle(0xF3));
  return status;
}

IoStatus Tld3170::setEnabled(bool on) {
  if (!on) {
    const IoStatus status = enter_idle(0xF0);
    if (battery_) subscribe_to_battery(false);
    return status;
  }
  IoStatus status = initialize();
  if (status == IoStatus::ok) status = begin_measuring();
  if (status != IoStatus::ok) return HMX_failure(status);
  if (battery_ && is_host_awake()) subscribe_to_battery(true);
  // The control register already has this value, but the chip's start sequence ends with this write.
  ignore(write_control());
  discard_samples_for(kStartSettleTime);
  return IoStatus::ok;
}

void Tld3170::on_mode_changed(u32) { discard_samples_for(kModeSettleTime); }

// Functions that process samples.

void Tld3170::prepare_field_correction() {
  if (!is_running()) return;  // the frame was still waiting when the compass stopped
  if (battery_ && is_battery_streaming_ != is_host_awake()) subscribe_to_battery(!is_battery_streaming_);
}

MagneticField Tld3170::correct(MagneticField field, s16 temperature) {
  constexpr float kDegrees = 0.00625f, kRoomTemperature = 25;
  charger_.apply(field);
  if (battery_ && is_host_awake()) {
    if (current_.is_on())
      add(field, battery_current_ > 0 ? current_.negative : current_.positive, -battery_current_);
  } else {
    current_.apply(field);
  }
  if (chip_temperature_.mode)
    add(field, chip_temperature_.coefficients, -(temperature * kDegrees + kRoomTemperature));
  return field;
}

// Functions that get the battery's current, because the samples are corrected for its magnetic field.

void Tld3170::systemReady(RunLoop& main) {
  Magnetometer::systemReady(main);
  battery_ = HMX_service_find_by_name("batt-adc");
  if (battery_)
    read_battery_adc_parameters();
  else
    HMX_log(kLogError, "Could not find %s service", "batt-adc");
}

void Tld3170::read_battery_adc_parameters() {
  const auto get = [this](u32 key, auto& value, const char* complaint) {
    Writer out(std::span(reinterpret_cast<u8*>(&value), sizeof value));
    if (HMX_service_get_property(battery_, key, out, this) != IoStatus::ok)
      HMX_log(kLogError, "%s", complaint);
  };
  constexpr u32 kUnusedBits = 11;
  u32 max_counts = 0;
  u64 full_scale = 0;
  float max_lsb_microvolts = 0;
  get(kAdcMaxCounts, max_counts, "Could not get max ADC counts");
  get(kAdcCurrentSenseParameters, sense_, "Could not get current sense params");
  get(kAdcMaxFullScale, full_scale, "Could not get max FSR");
  get(kAdcMaxLsbMicrovolts, max_lsb_microvolts, "Could not get max LSB voltage");
  if (full_scale >> kUnusedBits && max_lsb_microvolts > 0)
    volts_of_count_ = max_lsb_microvolts / static_cast<float>(full_scale >> kUnusedBits);
}

void Tld3170::subscribe_to_battery(bool on) {
  constexpr std::array<u32, 4> kRequest{31'250, 0, 2'048, 0};
  Writer nothing({});
  const IoStatus status = HMX_service_call(battery_, on ? kAdcStart : kAdcStop,
                                           on ? std::as_bytes(std::span(kRequest)) : Bytes{}, nothing, this);
  if (status != IoStatus::ok) ignore(HMX_failure(status));
  is_battery_streaming_ = on;
}

IoStatus Tld3170::set_battery_current(Bytes data) {
  if (!current_.is_on()) return IoStatus::unsupported;  // not logged: occurs with each sample
  Reader reader(data);
  const s16 counts = reader.read<s16>();
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  const auto [resistance, scale, gain] = sense_;
  battery_current_ = resistance * gain > 0 ? volts_of_count_ * counts * scale / (resistance * gain) : 0;
  return IoStatus::ok;
}

// Functions that read and write properties of this chip.

IoStatus Tld3170::getProperty(u32 key, Writer& out, Client client) {
  return key == kBatteryCurrent ? reply_electric_current(out, current_.is_on(), battery_current_)
                                : Magnetometer::getProperty(key, out, client);
}
IoStatus Tld3170::setProperty(u32 key, Bytes data, Client client) {
  return key == kBatteryCurrent && !is_suspended() ? set_battery_current(data)
                                                   : Magnetometer::setProperty(key, data, client);
}
RegisterList Tld3170::getRegisterList() {
  static constexpr u16 kDumpedRegisters[] = {0x00, 0x01, 0x02, 0x11, 0x14, 0x15, 0x16, 0x17};
  return {kDumpedRegisters, sizeof(u8)};
}

namespace {
constinit Tld3170 tld3170(tld3170_port);
}
SERVICE(tld3170_compass, tld3170);

#include "hub/sensors/pressure/bap482/bap482.h"

#include <algorithm>
#include <cstdio>

#include "hub/buses/board_ports.h"
#include "hub/framework/crash_log.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/pressure/bap482/registers.h"

using namespace bap482;

namespace {
constexpr const char* kName = "Kraxel";
constexpr u32 kPinTestMode = 11;  // operating mode in which the chip's pin is tested
constexpr u32 kMaxSamples = 15;
constexpr u8 kDefaultSettings = 2;
constexpr u32 kTrigger = 0;  // the sequencer's trigger option for the chip's pin

constexpr u16 kDumpedRegisters[] = {0x00, 0x01, 0x02, 0x03, 0x11, 0x13, 0x14, 0x15,
                                    0x16, 0x17, 0x18, 0x1A, 0x1B, 0x1C, 0x27, 0x28};
constexpr ChipSetting kIntervalCodes[] = {{83'333'333, 1}, {43'478'260, 2}, {21'276'595, 3}, {10'638'297, 4},
                                          {531'914, 5},    {266'666, 6},    {133'333, 7},    {66'666, 8},
                                          {33'333, 9},     {16'666, 10},    {8'333, 11},     {4'166, 12}};

const char* revision_name(u8 revision) {
  return revision == 0 ? "C1-Sample" : revision == 1 ? "C3-Sample" : "(Unknown)";
}

u32 write_register_changes(void* changes, u8* output, u32 room) {
  const Bytes all(static_cast<const std::byte*>(changes), 320);
  if (room < all.size()) {
    _ksq_crashlog_truncated();
    return 0;
  }
  std::memcpy(output, all.data(), all.size());
  return static_cast<u32>(all.size());
}
}  // namespace

// Functions that identify the chip.

IoStatus Bap482::identify() {
  IoStatus status = read(kDeviceId, chip_);
  if (status == IoStatus::ok) status = read(kVariant, variant_);
  if (status == IoStatus::ok) status = read(kRevision, revision_);
  std::snprintf(name_, sizeof name_, "%s (%s) RevID[%u]", kName, revision_name(revision_), revision_);
  const bool is_known = chip_ == kBap482ChipId && variant_ == kVariantId;
  return status == IoStatus::ok && !is_known ? IoStatus::no_device : status;
}

IoStatus Bap482::probe(u32&) {
  constexpr u32 kTries = 6;
  static_assert(sizeof changes_ == 320);
  HMX_log(kLogDebug, "Probing for %s sensor by %s", kName, kManufacturerName);
  HMX_crashlog('Pres', write_register_changes, &changes_);
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  port_.configure(HMXRegisterPort::kStreamChannel);
  port_.enable(HMXRegisterPort::kStreamChannel, kTrigger);
  port_.setBuffers(HMXRegisterPort::kStreamChannel, program_, results_);
  IoStatus status = identify();
  for (u32 i = 1; i < kTries && status != IoStatus::ok; ++i) status = identify();
  HMX_log(kLogDebug, "%s device %sfound", kName, status == IoStatus::ok ? "" : "NOT ");
  if (status != IoStatus::ok) return HMX_failure(IoStatus::unsupported);
  HMX_log(kLogDebug, "%s device # chipID=0x%x, valid=%d", kName, variant_, variant_);
  return IoStatus::ok;
}

IoStatus Bap482::start(RunLoop& main) {
  if (const IoStatus status = write(kSettings, kDefaultSettings); status != IoStatus::ok)
    return HMX_failure(status);
  attach(main);
  u8 trim = 0;
  if (const IoStatus status = read(kHeaterTrim, trim); status != IoStatus::ok) ignore(HMX_failure(status));
  heater_trim_ = heater_trim(trim);
  set_interval_table(kIntervalCodes);
  setDeviceInfo(variant_, kManufacturerName, name_, "BAP482");
  pin_test_ = setProperty(kTestMode, bytes_of(kPinTestMode), this);
  return setProperty(kTestMode, bytes_of(SensorTestMode::off), this);
}

// Tests the chip's pin: lets the chip set it to both levels, and checks the result.
IoStatus Bap482::test_interrupt_pin() {
  const auto level_after = [this](u8 setting, bool& level) {
    const IoStatus status = write(kInterruptPin, setting);
    level = port_.is_pin_high(HMXRegisterPort::kStreamChannel);
    return status;
  };
  bool low = true, high = false;
  IoStatus status = level_after(kIdlePinLow, low);
  if (status == IoStatus::ok) status = level_after(kIdlePinHigh, high);
  return status == IoStatus::ok && !low && high ? status : HMX_failure(IoStatus::error);
}

IoStatus Bap482::checkOperatingMode(SensorTestMode from, u32 to, Bytes configuration) {
  return to == kPinTestMode ? test_interrupt_pin()
                            : Bap482Family::checkOperatingMode(from, to, configuration);
}

// Functions that operate the chip

IoStatus Bap482::wake() {
  IoStatus status = write(kSettings, kDefaultSettings);
  if (status == IoStatus::ok) status = write(kInterruptPin, kIdlePinHigh);
  return status == IoStatus::ok ? write(kInterruptSource, kDataReadyBit) : status;
}

IoStatus Bap482::stop_measuring(u8& measurement) {
  if (const IoStatus status = write(kMeasurement, 0); status != IoStatus::ok) return status;
  const IoStatus status = read(kMeasurement, measurement);
  measurement &= kRunningBit;
  return status;
}

u32 Bap482::watermark(const Request& request) const {
  return request.interval ? std::clamp(request.latency / request.interval, 1u, kMaxSamples) : 1;
}

// Starts the measurement. Frames are collected for up to a tenth of a second.
IoStatus Bap482::start_measuring(const Request& request) {
  constexpr u32 kMaxWaitTime = 100'000;
  const u32 samples = watermark(request), waiting = (kMaxWaitTime + request.interval - 1) / request.interval;
  IoStatus status = write(kRate, request.code);
  if (status == IoStatus::ok) status = write(kFifoControl, samples | kFifoOnBit);
  read_fifo_[0] = set_read_address(kFifo);
  read_fifo_[1] = read_bytes(samples * kSampleSize);
  frames_.arm(read_fifo_, waiting / samples + 1, kTrigger);
  return status == IoStatus::ok ? write(kMeasurement, kRunningBit) : status;
}

// Reads the waiting frames. The time of a frame is that of its last sample.
void Bap482::read_frames() {
  std::array<u8, kMaxSamples * kSampleSize> frame;
  const u32 samples = watermark(current_);
  const auto bytes = std::span(frame).first(samples * kSampleSize);
  for (u64 time; frames_.pop_frame(std::as_writable_bytes(bytes), time);)
    for (u32 i = 0; i < samples && state_ == kRunning; ++i) {
      const std::span<const u8> sample = bytes.subspan(i * kSampleSize, kSampleSize);
      const u32 bits = read_24_bits(sample.first<3>());
      const s32 temperature = static_cast<s32>(bits << 8) >> 8;  // sign-extends 24 bits
      emit_sample(time - u64{samples - 1 - i} * current_.interval, temperature,
                  read_24_bits(sample.last<3>()));
    }
}

// Functions that read and write properties of this chip.

IoStatus Bap482::getProperty(u32 key, Writer& out, Client client) {
  if (key != kHmxPropertyPressureHeaterTargetResistance) return Bap482Family::getProperty(key, out, client);
  return out.write(target_resistance_) ? IoStatus::ok : HMX_failure(IoStatus::no_space);
}

IoStatus Bap482::setProperty(u32 key, Bytes data, Client client) {
  if (key != kHmxPropertyPressureHeaterTargetResistance) return Bap482Family::setProperty(key, data, client);
  if (data.size() != sizeof(u32)) return HMX_failure(IoStatus::bad_argument);
  target_resistance_ = Reader(data).read<u32>();
  HMX_log(kLogDebug, "kHmxPropertyPressureHeaterTargetResistance : target-resistance set to %d mOhms",
          target_resistance_);
  return IoStatus::ok;
}

IoStatus Bap482::processCommand(u32 code, Bytes data, Writer& out) {
  if (code != kHmxPacketTypePressureHeaterSetup) return Bap482Family::processCommand(code, data, out);
  HMX_log(kLogDebug, "kHmxPacketTypePressureHeaterSetup : in=%ld, out=%ld", static_cast<long>(data.size()),
          static_cast<long>(out.remaining()));
  if (data.size() != sizeof(HeaterSetup)) return HMX_failure(IoStatus::bad_argument);
  if (out.remaining() < sizeof(HeaterSetup)) return HMX_failure(IoStatus::no_space);
  return set_up_heater(data, out);
}

IoStatus Bap482::set_up_heater(Bytes data, Writer& out) {
  const auto wanted = Reader(data).read<HeaterSetup>();
  if (wanted.resistors == kAllHeaterResistors && !target_resistance_)
    HMX_log(kLogError, "%s : Invalid heater lines requested, target resistance not set", kName);
  Heater heater;
  heater.enabled = wanted.is_on != 0;
  heater.a = wanted.a;
  heater.b = wanted.b;
  u8 resistors = 0;
  IoStatus status =
      write(kHeaterResistors, heater_resistor_count(wanted.resistors, target_resistance_, heater_trim_));
  if (status == IoStatus::ok) status = write(bap482::kHeater, heater.word);
  if (status == IoStatus::ok) status = read(kHeaterResistors, resistors);
  if (status == IoStatus::ok) status = read(bap482::kHeater, heater.word);
  if (status != IoStatus::ok) return HMX_failure(status);
  const HeaterSetup now{heater.enabled, resistors, heater.a, heater.b};
  HMX_log(kLogDebug, "kHmxPacketTypePressureHeaterSetup : [in] %d %d %d %d, [out] %d %d %d %d", wanted.is_on,
          wanted.resistors, wanted.a, wanted.b, now.is_on, now.resistors, now.a, now.b);
  return HMX_reply(out, now);
}

IoStatus Bap482::writeRegisters(u32 address, Bytes data) {
  return data.size() == 1 ? Bap482Family::writeRegisters(address, data) : HMX_failure(IoStatus::bad_argument);
}
RegisterList Bap482::getRegisterList() { return {kDumpedRegisters, sizeof(u8)}; }

namespace {
constinit Bap482 barometer(pressure_port);
}
SERVICE(bap482_pressure, barometer);

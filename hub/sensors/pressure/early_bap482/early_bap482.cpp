#include "hub/sensors/pressure/early_bap482/early_bap482.h"

#include <algorithm>

#include "hub/buses/board_ports.h"
#include "hub/framework/services/table.h"
#include "hub/framework/sleep.h"
#include "hub/sensors/pressure/early_bap482/registers.h"

using namespace early_bap482;

namespace {
constexpr const char* kName = "KraxelTC (A-Sample)";
constexpr u32 kMaxSampleSize = 16;

constexpr ChipSetting kIntervalCodes[] = {
    {81'920'000, 14}, {40'960'000, 13}, {20'480'000, 12}, {10'240'000, 11}, {5'120'000, 10}, {2'560'000, 9},
    {1'280'000, 8},   {640'000, 7},     {320'000, 6},     {160'000, 5},     {80'000, 4},     {40'000, 3}};
}  // namespace

// Functions that access the chip's registers.

IoStatus EarlyBap482::readRegisters(u32 address, std::span<std::byte> out) {
  if (!options_.has_dummy_byte) return Bap482Family::readRegisters(address, out);
  for (std::byte& value : out) {
    std::array<std::byte, 2> bytes{};
    if (const IoStatus status = HMX_register_read(port_, address++, bytes); status != IoStatus::ok)
      return status;
    value = bytes[1];
  }
  return IoStatus::ok;
}

IoStatus EarlyBap482::write_register_and_wait(u32 number, u8 value) {
  constexpr u32 kSettling = 1000;
  const IoStatus status = write(number, value);
  HMX_sleep_us(kSettling);
  return status;
}

IoStatus EarlyBap482::write_and_verify(u32 number, u8 value) {
  IoStatus status = write_register_and_wait(number, value);
  u8 written = 0;
  if (status == IoStatus::ok) status = readRegisters(number, writable_bytes_of(written));
  return status == IoStatus::ok && written != value ? IoStatus::device_error : status;
}

// Functions that identify the chip.

IoStatus EarlyBap482::probe(u32&) {
  constexpr u32 kTries = 6;
  HMX_log(kLogDebug, "Probing for %s sensor by %s", kName, kManufacturerName);
  port_.configure(HMXRegisterPort::kRegisterAccessChannel);
  port_.configure(HMXRegisterPort::kStreamChannel);
  port_.enable(HMXRegisterPort::kStreamChannel, options_.trigger);
  bool is_there = false;
  for (u32 i = 0; i < kTries && !is_there; ++i)
    is_there = readRegisters(kDeviceId, writable_bytes_of(chip_)) == IoStatus::ok &&
               std::ranges::find(kEarlyBap482ChipIds, chip_) != std::end(kEarlyBap482ChipIds);
  HMX_log(kLogDebug, "%s device %sfound", kName, is_there ? "" : "NOT ");
  if (!is_there) return HMX_failure(IoStatus::unsupported);
  HMX_log(kLogDebug, "%s device # chipID=0x%x, valid=%d", kName, chip_, chip_);
  return IoStatus::ok;
}

IoStatus EarlyBap482::start(RunLoop& main) {
  attach(main);
  set_interval_table(kIntervalCodes);
  setDeviceInfo(chip_, kManufacturerName, kName, "BAP482");
  return IoStatus::ok;
}

// Functions that operate the chip

IoStatus EarlyBap482::wake() {
  constexpr u8 kSetting = 0x40, kInterruptOn = 12, kOtherInterruptOn = 14;
  const IoStatus status = write_and_verify(kInterrupt, options_.trigger ? kOtherInterruptOn : kInterruptOn);
  return status == IoStatus::ok ? write_and_verify(kUnknownSetting19, kSetting) : status;
}

IoStatus EarlyBap482::stop_measuring(u8& measurement) {
  if (const IoStatus status = write_register_and_wait(kMeasurement, kStopMeasuringValue);
      status != IoStatus::ok)
    return status;
  const IoStatus status = readRegisters(kMeasurement, writable_bytes_of(measurement));
  measurement &= kRunningMask;
  return status;
}

IoStatus EarlyBap482::start_measuring(const Request& request) {
  constexpr u32 kMaxWaitTime = 100'000;
  IoStatus status = write_and_verify(kFilter, static_cast<u8>(request.code));
  if (status == IoStatus::ok) status = write_and_verify(early_bap482::kRate, 0);
  // Until the last sample is read, the chip's pin stays high, and further samples do not trigger the sequencer.
  std::array<std::byte, kSampleSize> unread;
  if (status == IoStatus::ok) status = readRegisters(kSample, unread);
  read_sample_[0] = set_read_address(kSample);
  read_sample_[1] = read_bytes(options_.sample_size);
  frames_.arm(read_sample_, (kMaxWaitTime + request.interval - 1) / request.interval, options_.trigger);
  return status == IoStatus::ok ? write_register_and_wait(kMeasurement, kStartMeasuringValue) : status;
}

void EarlyBap482::read_frames() {
  std::array<u8, kMaxSampleSize> frame{};
  const auto bytes = std::as_writable_bytes(std::span(frame)).first(options_.sample_size);
  for (u64 time; frames_.pop_frame(bytes, time);) {
    const std::span<const u8> sample = std::span(frame).subspan(options_.has_dummy_byte);
    if (state_ != kRunning || !(sample[kSampleSize - 1] & kNewSampleBit)) continue;
    const s16 temperature = static_cast<s16>(sample[3] | sample[4] << 8);
    emit_sample(time, temperature * 256, read_24_bits(sample.first<3>()));
  }
}

namespace {
constinit EarlyBap482 barometer(early_pressure_port, {});
}
SERVICE(bap482_early_pressure, barometer);

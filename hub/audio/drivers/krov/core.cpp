#include "hub/audio/drivers/krov/core.h"

#include <algorithm>

#include "hub/audio/drivers/krov/firmware.h"
#include "hub/audio/drivers/krov/power.h"
#include "hub/audio/drivers/krov/registers.h"
#include "hub/audio/failure.h"
#include "hub/framework/log.h"

namespace krov {
namespace {
constexpr u32 kMemorySize = 0x100'0000;

// Each core has two memories, which a reset clears.
constexpr struct {
  u32 first_memory, second_memory;  // number of words to clear
} kCores[] = {{0, 0x80}};

// Registers that a reset clears: `count` groups, `step` bytes apart. Each group has one register for each channel of
// the core.
constexpr struct {
  u32 offset, step, count;
} kChannelRegisters[] = {{0x8'0024, 0, 1},    {0x8'00AC, 0x20, 3}, {0x8'014C, 0x20, 2},
                         {0x8'01CC, 0x20, 2}, {0x8'024C, 0x20, 2}, {0x8'028C, 0x20, 7}};

void start_core(u32 number) {
  constexpr u32 kChannels = 0x8'0010, kSecondMemory = 0x4'0000, kChannelMemory = 0xE0'0000;
  constexpr struct {
    u32 offset, value;
  } kStart[] = {{0x8'000C, 1}, {0x8'0008, 0xFF00'FF00}, {0x8'0370, 0},
                {0x8'0374, 0}, {0x8'0378, 0},           {0x8'037C, 0}};
  const u32 base = number << 20, channels = kMemory.readReg(base + kChannels) & 15;
  for (const auto& [offset, value] : kStart) kMemory.writeReg(base + offset, value);
  for (u32 i = 0; i < 7; ++i) kMemory.zeroRegs((number << 10) + kChannelMemory + 0x20 * i, channels);
  for (const auto& [offset, step, count] : kChannelRegisters)
    for (u32 i = 0; i < count; ++i) kMemory.zeroRegs(base + offset + step * i, channels);
  kMemory.zeroRegs(base, kCores[number].first_memory);
  kMemory.zeroRegs(base + kSecondMemory, kCores[number].second_memory);
}

IoStatus check_access_range(u64 offset, u64 size) {
  if (size % sizeof(u32)) {
    HMX_log(kLogAudioError, "sizeof(uint32_t) is not a factor of dataLengthInBytes status %#x",
            static_cast<u32>(IoStatus::bad_argument));
    return IoStatus::bad_argument;
  }
  const struct {
    const char* text;
    bool holds;
  } conditions[] = {
      {"dataLengthInBytes > 0", size > 0},
      {"offset != 0", offset != 0},
      {"offset % sizeof(uint32_t) == 0", offset % sizeof(u32) == 0},
      {"SOUTH_BRIDGE_BEV_AUD_BEV_KROVW_BEV_KROV_CAPACITY >= (offset + dataLengthInBytes)",
       offset <= kMemorySize && size <= kMemorySize - offset},
  };
  for (const auto& [text, holds] : conditions)
    if (!holds) return log_driver_failure(FailureKind::condition, text, IoStatus::bad_argument);
  return IoStatus::ok;
}
}  // namespace

constinit Core core;

IoStatus Core::perform_enable(bool on) {
  if (!on) is_ready_ = false;
  return enable_power(ClockBlockId::krov, on);
}

IoStatus Core::perform_reset() {
  constexpr u32 kCount = 0xF0'0008, kQueues = 0xF0'0800, kQueueWords = 64, kMailboxes = 0xF0'1000;
  const u32 count = kMemory.readReg(kCount);
  if (!count) return static_cast<IoStatus>(KSQ_ST_NOT_READY);  // the host receives this kernel status
  for (u32 i = 0; i < std::min<u32>(count, std::size(kCores)); ++i) start_core(i);
  for (u32 queue = 0; queue < 4; ++queue) kMemory.zeroRegs(kQueues + 0x100 * queue, kQueueWords);
  for (u32 times = 0; times < 2 * 4; ++times) kMemory.drainReg(kMailboxes + 0x100 * (times % 4));
  return IoStatus::ok;
}

IoStatus Core::setMaxHeapSize(u64 size) {
  const LockGuard guard(audio_drivers_lock);
  max_record_bytes_ = size;
  return IoStatus::ok;
}

IoStatus Core::loadFirmware(Bytes image) {
  constexpr u32 kInterrupts = 0xF4, kAllInterrupts = 7;
  const LockGuard guard(audio_drivers_lock);
  if (!image.data()) return log_driver_failure(FailureKind::pointer, "imageBuffer", IoStatus::not_ready);
  if (image.empty()) return log_driver_failure(FailureKind::condition, "imageSize > 0", IoStatus::not_ready);
  if (!max_record_bytes_)
    return log_driver_failure(FailureKind::condition, "!(mMaxHeapSize == 0)", IoStatus::not_ready);
  if (const IoStatus status = load(image, max_record_bytes_); status != IoStatus::ok) return status;
  kWrapperRegisters.writeReg(kInterrupts, kAllInterrupts);
  is_ready_ = true;
  return IoStatus::ok;
}

IoStatus Core::readRegister(u64 offset, std::span<std::byte> data) {
  const LockGuard guard(audio_drivers_lock);
  if (!is_ready_) return log_driver_failure(FailureKind::condition, "mIsReady", IoStatus::not_running);
  if (const IoStatus status = check_access_range(offset, data.size()); status != IoStatus::ok) return status;
  for (u64 i = 0; i < data.size(); i += sizeof(u32)) {
    const u32 word = kMemory.readReg(static_cast<u32>(offset + i));
    std::memcpy(&data[i], &word, sizeof word);
  }
  return IoStatus::ok;
}
IoStatus Core::writeRegister(u64 offset, Bytes data) {
  const LockGuard guard(audio_drivers_lock);
  if (!is_ready_) return IoStatus::not_running;
  if (const IoStatus status = check_access_range(offset, data.size()); status != IoStatus::ok) return status;
  for (Reader words(data); words.remaining(); offset += sizeof(u32))
    kMemory.writeReg(static_cast<u32>(offset), words.read<u32>());
  return IoStatus::ok;
}

constinit std::array<ControlPort, 5> control_ports{
    ControlPort('hpdt', 99), ControlPort('hpcp', 98),  ControlPort('hddt', 97),
    ControlPort('dtdp', 96), ControlPort('dtdp', 100),
};

IoStatus ControlPort::perform_enable(bool on) {
  constexpr u32 kWanted = 1;
  u32 word = 0;
  if (const IoStatus status = core.readRegister(offset_, writable_bytes_of(word)); status != IoStatus::ok)
    return status;
  word = (word & ~kWanted) | (on ? kWanted : 0);
  return core.writeRegister(offset_, bytes_of(word));
}
}  // namespace krov

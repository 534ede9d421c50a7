#include "hub/audio/drivers/krov/processor.h"

#include "common/reader.h"
#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/krov/firmware.h"
#include "hub/audio/drivers/krov/streams.h"
#include "hub/audio/drivers/use_count.h"
#include "hub/audio/failure.h"
#include "hub/audio/trace.h"
#include "hub/framework/log.h"
#include "kernel/host/crashlog.h"

namespace krov {
namespace {
constinit bool is_ready = false, is_debugged = false;
constinit Use power, connects;

using enum AudioWindow;
constexpr u32 kMemorySize = 0x100'0000, kCores = 0xF0'0008;

void clear(u32 offset, u32 words) {
  for (u32 i = 0; i < words; ++i) write_word(krov_memory, offset + 4 * i, 0);
}

// Registers of the core, in groups of as many as it has channels.
constexpr struct {
  u32 offset, step, count;
} kChannelRegisters[] = {{0xE0'0000, 0x20, 7}, {0x8'0024, 0, 1},    {0x8'00AC, 0x20, 3}, {0x8'014C, 0x20, 2},
                         {0x8'01CC, 0x20, 2},  {0x8'024C, 0x20, 2}, {0x8'028C, 0x20, 7}};

// What its firmware expects to find.
IoStatus reset() {
  constexpr u32 kChannels = 0x8'0010, kSecondMemory = 0x4'0000, kSecondMemoryWords = 0x80;
  constexpr u32 kQueues = 0xF0'0800, kQueueWords = 64, kMailboxes = 0xF0'1000, kMailboxDepth = 64;
  constexpr struct {
    u32 offset, value;
  } kStart[] = {{0x8'000C, 1}, {0x8'0008, 0xFF00'FF00}, {0x8'0370, 0},
                {0x8'0374, 0}, {0x8'0378, 0},           {0x8'037C, 0}};
  if (!read_word(krov_memory, kCores)) return IoStatus::device_error;
  const u32 channels = read_word(krov_memory, kChannels) & 15;
  for (const auto& [offset, value] : kStart) write_word(krov_memory, offset, value);
  for (const auto& [offset, step, count] : kChannelRegisters)
    for (u32 i = 0; i < count; ++i) clear(offset + step * i, channels);
  clear(kSecondMemory, kSecondMemoryWords);
  for (u32 queue = 0; queue < 4; ++queue) clear(kQueues + 0x100 * queue, kQueueWords);
  for (u32 times = 0; times < 2 * 4 * kMailboxDepth; ++times)
    read_word(krov_memory, kMailboxes + 0x100 * (times / kMailboxDepth % 4));
  return IoStatus::ok;
}

// In this order, and back in the other one. The texts say in the log which one has failed.
using Firmware = std::span<const std::byte>;
constexpr AudioEvent kUntold{};
constexpr struct {
  const char* text;
  IoStatus (*enable)(bool on, Firmware firmware);
  AudioEvent starting = kUntold, stopping = kUntold;  // the phase that it belongs to
} kSteps[] = {
    {"mKROV.enable", [](bool on, Firmware) { return power.enable(on, enable_power); },
     AudioEvent::processor_loaded, AudioEvent::processor_reset},
    {"mKROV.reset", [](bool on, Firmware) { return on ? reset() : IoStatus::ok; },
     AudioEvent::processor_loaded, AudioEvent::processor_reset},
    {"mKROV.loadFirmware",
     [](bool on, Firmware firmware) {
       const IoStatus status = on ? load(firmware) : IoStatus::ok;
       is_ready = on && status == IoStatus::ok;
       return status;
     },
     AudioEvent::processor_loaded, AudioEvent::processor_reset},
    {"mMCAStream->startData", [](bool on, Firmware) { return enable_serial_data(on); },
     AudioEvent::processor_enabled, AudioEvent::processor_enabled},
    {"mKROVComposite.enable", [](bool on, Firmware) { return connects.enable(on, enable_connects); },
     AudioEvent::processor_enabled, AudioEvent::processor_enabled},
    {"mMCAStream->enableSyncClocks", [](bool on, Firmware) { return enable_serial_clocks(on); }},
};

// The host sees when each phase begins and how it ends.
class ToldPhase {
 public:
  ~ToldPhase() { enter(kUntold); }

  void enter(AudioEvent phase) {
    if (phase == phase_) return;
    if (phase_ != kUntold) trace(phase_, kName, 0, static_cast<u32>(status_));
    phase_ = phase;
    status_ = IoStatus::ok;
    if (phase_ != kUntold) trace(phase_, kName, 1, phase_ == AudioEvent::processor_loaded ? kMostRecords : 0);
  }
  void add(IoStatus status) { status_ = first_failure(status_, status); }

 private:
  static constexpr u32 kName = 'lhac';

  AudioEvent phase_ = kUntold;
  IoStatus status_ = IoStatus::ok;
};

IoStatus enable_step(ToldPhase& phase, u64 index, bool on, Firmware firmware) {
  const auto& [text, enable, starting, stopping] = kSteps[index];
  phase.enter(on ? starting : stopping);
  const IoStatus status = enable(on, firmware);
  phase.add(status);
  if (status != IoStatus::ok && is_debugged)
    KSQ_abort("KessaAudioDrivers panicked.. condition failed: (%s(%s)) != 0", text, on ? "true" : "false");
  return driver_failure(Failed::call, text, status, on ? "start" : "stop");
}

IoStatus check(u64 offset, u64 size) {
  if (!is_ready) return driver_failure(Failed::condition, "mIsReady", IoStatus::not_running);
  if (size % sizeof(u32)) {
    HMX_log(kLogError, "sizeof(uint32_t) is not a factor of dataLengthInBytes status %#x",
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
    if (!holds) return driver_failure(Failed::condition, text, IoStatus::bad_argument);
  return IoStatus::ok;
}
}  // namespace

void setIsDebugEnabled(bool on) {
  is_debugged = on;
  stop_on_failure(on);
}

IoStatus enable_power(bool on) {
  constexpr ClockChoice kClock{Block::krov_clock, Block::pllf, 168'000'000};
  constexpr Block kBlocks[] = {Block::krov_clock, Block::krov};
  if (on)
    if (const IoStatus status = configure(kClock); status != IoStatus::ok) return status;
  return enable(kBlocks, on);
}

IoStatus start(std::span<const std::byte> firmware) {
  if (firmware.empty())
    return node_failure(Failed::condition, "lKROVAudioControlConfig._firmwareLength > 0",
                        IoStatus::not_ready);
  ToldPhase phase;
  for (u64 i = 0; i < std::size(kSteps); ++i) {
    const IoStatus status = enable_step(phase, i, true, firmware);
    if (status == IoStatus::ok) continue;
    while (i-- > 0) ignore(kSteps[i].enable(false, {}));
    return status;
  }
  return IoStatus::ok;
}

// Whatever does not go off keeps nothing else on.
IoStatus stop() {
  ToldPhase phase;
  IoStatus status = IoStatus::ok;
  for (u64 i = std::size(kSteps); i-- > 0;) status = first_failure(status, enable_step(phase, i, false, {}));
  return status;
}

IoStatus read(u64 offset, std::span<std::byte> data) {
  if (const IoStatus status = check(offset, data.size()); status != IoStatus::ok) return status;
  for (u64 i = 0; i < data.size(); i += sizeof(u32)) {
    const u32 word = read_word(krov_memory, static_cast<u32>(offset + i));
    std::memcpy(&data[i], &word, sizeof word);
  }
  return IoStatus::ok;
}
IoStatus write(u64 offset, std::span<const std::byte> data) {
  if (const IoStatus status = check(offset, data.size()); status != IoStatus::ok) return status;
  for (Reader words(data); words.left(); offset += sizeof(u32))
    write_word(krov_memory, static_cast<u32>(offset), words.read<u32>());
  return IoStatus::ok;
}
}  // namespace krov

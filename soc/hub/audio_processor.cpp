#include "soc/hub/audio_processor.h"

#include "soc/hub/map.h"

namespace soc {
namespace {
enum MemoryRegister : u64 { kCores = 0xF0'0008, kDetentPort = 0xF0'1000 + 8 * 96 };
enum WrapperRegister : u64 {
  kFirmwareInterrupts = 0xF4,
  kFirstStatus = 0x238,
  kStatus = 0x238 + 4 * 3,
  kLastStatus = 0x264,
  kFirstMask = 0x26C,
  kDma = 0x348 + 4 * 3
};
enum SerialRegister : u64 { kClockGenerator = 0x000, kFrameGenerator = 0x100, kOutputs = 0x600 };
constexpr u64 kClock = 0x35004, kDomains[] = {0x88090, 0x880A8};
u32 none(u64) { return 0; }
u32 resets_of_fifo(u64 offset) { return offset % 0x4000 == 4 ? 3 : 0; }
u32 reset_of_unit(u64 offset) { return offset % 0x100 == 0 && offset % 0x800 < 0x600 ? 2 : 0; }

constexpr u64 kPortFifos = 0x3'4000;
constexpr u32 kPortFifoDepth = 64 << 24;
constexpr u32 kRunDry = 1 << 3, kDmaEnabled = 1 << 22, kAllOutputs = 0xE;
}  // namespace

AudioProcessor::AudioProcessor(Chip& chip, Shim& shim)
    : chip_(chip),
      shim_(shim),
      memory_(*this, none),
      wrapper_(*this, none),
      fifos_(*this, resets_of_fifo),
      serial_(*this, reset_of_unit),
      serial_audio_(*this, reset_of_unit) {
  chip.core.add_device(map::kKrovMemory, map::kKrovMemorySize, memory_);
  chip.core.add_device(map::kKrovWrapper, map::kKrovWrapperSize, wrapper_);
  chip.core.add_device(map::kKrovFifos, map::kKrovFifosSize, fifos_);
  chip.core.add_device(map::kKrovSerial, map::kKrovSerialSize, serial_);
  chip.core.add_device(map::kSerialAudio, map::kSerialAudioSize, serial_audio_);
}

bool AudioProcessor::has_firmware() const { return wrapper_.get(kFirmwareInterrupts) == 7; }

bool AudioProcessor::plays() const {
  const auto power = [this](u64 offset) {
    return chip_.power_manager.get(map::kPowerBlock + offset - map::kAlwaysOnPowerManager);
  };
  for (const u64 domain : kDomains)
    if (PowerManager::PowerState{static_cast<u32>(power(domain))}.actual != 15) return false;
  return power(kClock) >> 31 & 1 && has_firmware() && memory_.get(kDetentPort) & 1 &&
         wrapper_.get(kDma) & kDmaEnabled && serial_audio_.get(kClockGenerator) & 1 &&
         serial_audio_.get(kFrameGenerator) & 1 && (serial_audio_.get(kOutputs) & kAllOutputs) == kAllOutputs;
}

void AudioProcessor::raise(u32 port, u32 events) {
  wrapper_.set(kFirstStatus + 4 * port, this->events(port) | events);
  update_line();
}
u32 AudioProcessor::events(u32 port) const { return static_cast<u32>(wrapper_.get(kFirstStatus + 4 * port)); }

void AudioProcessor::update_line() {
  bool level = false;
  for (u64 port = 0; port <= (kLastStatus - kFirstStatus) / 4; ++port)
    level |= (wrapper_.get(kFirstStatus + 4 * port) & wrapper_.get(kFirstMask + 4 * port)) != 0;
  chip_.set_line(map::kKrovLine, level);
}

u64 AudioProcessor::read(Registers& from, u64 offset, int width) {
  constexpr u64 kFreeSpace = 0x101C, kChannel = 0x4000 * u64{map::kHapticShimChannel};
  if (&from == &memory_ && offset == kCores) return has_cores;
  if (&from == &wrapper_ && offset == kStatus && is_open_ &&
      shim_.read(kChannel + kFreeSpace, 4) == map::kHapticFifo)
    raise((kStatus - kFirstStatus) / 4, kRunDry);
  if (&from == &fifos_ && offset >= kPortFifos && offset % 0x4000 == 0)
    return from.get(offset, width) | kPortFifoDepth;
  return from.get(offset, width);
}

void AudioProcessor::write(Registers& to, u64 offset, int width, u64 value) {
  const bool is_status = &to == &wrapper_ && offset >= kFirstStatus && offset <= kLastStatus;
  const bool is_stuck = (&to == &serial_ && has_stuck_units) || (&to == &fifos_ && has_stuck_fifos);
  const u64 clearing = is_stuck ? 0 : to.clearing(offset);
  to.set(offset, is_status ? to.get(offset) & ~value : value & ~clearing, width);
  if (&to == &wrapper_) update_line();
  if (&to == &memory_ && offset != kDetentPort) return;  // most of it is memory
  if (plays() == is_open_) return;
  is_open_ = !is_open_;
  shim_.catch_up();
  if (is_open_)
    shim_.connect(Shim::transmit, map::kHapticShimChannel, frames_);
  else
    shim_.disconnect(Shim::transmit, map::kHapticShimChannel);
}

}  // namespace soc

#include "hub/audio/amplifier/chip.h"

#include "common/bytes.h"
#include "hub/audio/amplifier/chip_memory.h"
#include "hub/audio/failure.h"
#include "hub/audio/service.h"
#include "hub/audio/trace.h"
#include "hub/framework/log.h"
#include "hub/framework/sleep.h"

using namespace amplifier;

namespace {
// Bits of the chip's events. Those in `kInterruptEventMask` cause an interrupt.
constexpr u32 kClockReadyBit = 1 << 4, kClockLockedBit = 1 << 5, kBoostFailedBit = 1 << 21;
constexpr u32 kInterruptEventMask = 0x003D'1010;
constexpr struct {
  u32 bit;
  const char* text;
} kWarnings[] = {{1 << 12, "%s:Boost Err INT"},      {1 << 16, "%s:Boost OVP INT"},
                 {1 << 18, "%s:Boost UVP INT"},      {1 << 19, "%s:Boost OC INT"},
                 {1 << 20, "%s:Boost StartErr INT"}, {kBoostFailedBit, "%s:Boost CBIGErr INT"}};
}  // namespace

IoStatus AmplifierChip::init(RunLoop& run_loop) {
  constexpr PeripheralBusDataTransformer::Config kWordsOneByOne{
      .address_stride = 4, .max_words_per_transfer = 1, .swaps_bytes = true, .unused = {}};
  run_loop_ = &run_loop;
  reset_.init<&AmplifierChip::request_reset>(this);
  start_.init<&AmplifierChip::init_hardware>(this);
  interrupt_.init<&AmplifierChip::handle_interrupt>(this);
  run_loop.addEventSource(interrupt_);
  run_loop.addEventSource(reset_);
  run_loop.addEventSource(start_);
  programmer_.init(run_loop);
  const IoStatus status = bus().setConfig(bytes_of(kWordsOneByOne));
  return status == IoStatus::ok
             ? log_node_failure(FailureKind::call, "mPeripheralBus.init()", bus().init(), "start")
             : status;
}

void AmplifierChip::retry_failed_operations() {
  if (phase_ == Phase::reset_failed) request_reset();
  if (phase_ == Phase::start_failed) ignore(start_chip());
  if (phase_ != Phase::ready) return;
  if (!interrupt_.is_high()) handle_interrupt();
  ignore(power_.update());
}

IoStatus AmplifierChip::configure_interrupts(bool on) {
  return change(kInterruptMask, kInterruptEventMask, on ? 0 : kInterruptEventMask);
}

// If the events cannot be cleared, the interrupt line stays low, and new events cause no falling edge.
void AmplifierChip::handle_interrupt() {
  if (clear_interrupts() != IoStatus::ok) schedule_audio_node_retry();
}

// Restarts the boost converter if it has failed. An event that occurs between reading and clearing does not create a
// new falling edge, so the line is checked again.
IoStatus AmplifierChip::clear_interrupts() {
  u32 events;
  IoStatus status = read(kInterruptStatus, events);
  if (status != IoStatus::ok)
    return log_node_failure(FailureKind::call, "_read32Reg(CS35L92_IRQ1A_IRQ1A_INT_2, int2Val)", status);
  if (status = write(kInterruptStatus, events); status != IoStatus::ok)
    return log_node_failure(FailureKind::call, "_write32Reg(CS35L92_IRQ1A_IRQ1A_INT_2, int2Val)", status);
  if (events & kInterruptEventMask && !interrupt_.is_high()) interrupt_.signal();
  trace(AudioEvent::amplifier_interrupt, record->identifier, events);
  power_.has_clock |= (events & kClockReadyBit) != 0;
  for (const auto& [bit, text] : kWarnings)
    if (events & bit) HMX_log(kLogAudioError, text, kName);
  return events & kBoostFailedBit ? power_.restart_boost() : IoStatus::ok;
}

bool AmplifierChip::is_clock_ready() {
  constexpr int kMaxReads = 12;
  constexpr u32 kPause = 1000;
  retry_failed_operations();
  for (int reads = 0; isDeviceReady() && !power_.has_clock && reads < kMaxReads; ++reads) {
    u32 events = 0;
    if (read(kInterruptStatus, events) != IoStatus::ok) continue;
    power_.has_clock = events & kClockLockedBit;
    if (!power_.has_clock) HMX_sleep_us(kPause);
  }
  return isDeviceReady() && power_.has_clock;
}

void AmplifierChip::host_power_changed(bool is_awake) {
  if (is_awake) trace(AudioEvent::host_woke, record->identifier);
  report("notificationCallback",
         log_node_failure(FailureKind::call,
                          is_awake ? "setState(kCS35L92EventApWake)" : "setState(kCS35L92EventApSleep)",
                          setState(is_awake ? kHostWakes : kHostSleeps), "notificationCallback"));
}

// The channels can also be switched off without the chip's clock. They would stay on otherwise, because their nodes do
// not request this again.
IoStatus AmplifierChip::enable_amp_hw(u32 channels, bool on) {
  if (!on) return phase_ == Phase::low_power ? IoStatus::ok : power_.enable_amp_hw(channels, false);
  if (!is_clock_ready())
    return log_node_failure(FailureKind::call, "kIOReturnUnsupported", IoStatus::unsupported);
  IoStatus status = power_.enable_amp_hw(channels, true);
  if (status != IoStatus::ok) return status;
  if (status = restart_after_power_loss(); status != IoStatus::ok)
    ignore(power_.enable_amp_hw(channels, false));
  return status;
}

// After a short power loss, the chip masks all its events and has lost all settings.
IoStatus AmplifierChip::restart_after_power_loss() {
  u32 masked;
  const IoStatus status = read(kInterruptMask, masked);
  return status == IoStatus::ok && masked & kInterruptEventMask ? start_chip() : status;
}

IoStatus AmplifierChip::setState(Event event) {
  constexpr const char* kTexts[] = {"_enableAmpHW(kAmp1En, true)",  "_enableAmpHW(kAmp2En, true)",
                                    "_enableAmpHW(kAmp12En, true)", "_enableAmpHW(kAmp1En, false)",
                                    "_enableAmpHW(kAmp2En, false)", "_enableAmpHW(kAmp12En, false)",
                                    "_getAmpHWReady(kAmp1En)",      "_getAmpHWReady(kAmp2En)",
                                    "_getAmpHWReady(kAmp12En)",     "_enableLowPowerMode(true)"};
  const auto answer = [&](IoStatus status) {
    return log_node_failure(FailureKind::call, kTexts[event], status, "setState");
  };
  switch (event) {
    case kAmp1On:
    case kAmp2On:
    case kBothAmpsOn: return answer(enable_amp_hw(event - kAmp1On + 1, true));
    case kAmp1Off:
    case kAmp2Off:
    case kBothAmpsOff: return answer(enable_amp_hw(event - kAmp1Off + 1, false));
    case kAmp1Ready:
    case kAmp2Ready:
    case kBothAmpsReady: return answer(power_.get_amp_hw_ready(event - kAmp1Ready + 1));
    case kLowPower: return answer(enter_low_power());
    case kLeaveLowPower:
      HMX_log(kLogAudioError, "%s::%s Please reboot to disable LPEM on Ulmis driver", kName,
              "_enableLowPowerMode");
      return IoStatus::ok;
    case kHostWakes:
    case kHostSleeps:
      if (phase_ == Phase::low_power) return IoStatus::ok;
      power_.is_used_by_host = event == kHostWakes;
      return isDeviceReady() ? power_.update() : IoStatus::ok;
    default: return IoStatus::unsupported;
  }
}

// For the system's shutdown: from now on, only the chip's pins can start the waveforms in its memory. The host may have
// loaded a waveform just before, so this function first waits until the chip's memory is complete.
IoStatus AmplifierChip::enter_low_power() {
  constexpr u32 kClockPin = 5;
  run_loop_->runUntil([this] { return !programmer_.is_running(); });
  reset_.stop();
  programmer_.stop();
  phase_ = Phase::low_power;
  IoStatus status = power_.turn_off_all();
  if (status == IoStatus::ok) status = write(kBrownOutSoftStart, 0);
  if (status == IoStatus::ok) status = enable_pin_input(kClockPin, true);
  for (const RegisterSequenceRegion& sequence : kRegisterSequenceRegions)
    if (status == IoStatus::ok && sequence.trigger) status = enable_pin_input(sequence.pin, true);
  return status == IoStatus::ok ? configure_interrupts(false) : status;
}

void AmplifierChip::propertyChangeNotification(u32 node, u32, Bytes packet) {
  Bytes asset;
  if (unpack_asset(packet, asset) != IoStatus::ok) return;
  ignore(node == 'lpeM' ? programmer_.prepare_waveform(asset) : programmer_.prepare_sequence(asset));
}

IoStatus AmplifierChip::readRegister(Bytes address, std::span<std::byte> data) {
  Reader reader(address);
  u32 number = reader.read<u32>();
  if (reader.failed() || reader.remaining() || data.size() < sizeof number)
    return log_node_failure(IoStatus::bad_argument);
  for (; data.size() >= sizeof number; data = data.subspan(sizeof number), number += sizeof number) {
    u32 value;
    if (const IoStatus status = read(number, value); status != IoStatus::ok) return status;
    std::memcpy(data.data(), &value, sizeof value);
  }
  return IoStatus::ok;
}
IoStatus AmplifierChip::writeRegister(Bytes address, Bytes data) {
  Reader reader(address), values(data);
  u32 number = reader.read<u32>();
  if (reader.failed() || reader.remaining() || data.size() < sizeof number)
    return log_node_failure(IoStatus::bad_argument);
  for (; values.remaining() >= sizeof number; number += sizeof number)
    if (const IoStatus status = write(number, values.read<u32>()); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

#include "hub/audio/amplifier/chip.h"

#include "common/bytes.h"
#include "hub/audio/amplifier/registers.h"
#include "hub/audio/assets/store.h"
#include "hub/audio/failure.h"
#include "hub/audio/trace.h"
#include "hub/framework/log.h"
#include "hub/framework/sleep.h"
#include "hub/links/system_controller/outputs.h"

using namespace amplifier;

namespace {
constexpr char kName[] = "CS35L92";
constexpr u64 kResetPause = 50'000, kStartTime = 1300;  // microseconds
constexpr u32 kResetOutput = 0, kReleased = 0x101;      // of the system's management controller

// What interrupts.
constexpr u32 kClockIsReady = 1 << 4, kClockIsLocked = 1 << 5, kBoostFailed = 1 << 21;
constexpr struct {
  u32 bit;
  const char* text;
} kWarnings[] = {{1 << 12, "%s:Boost Err INT"},      {1 << 16, "%s:Boost OVP INT"},
                 {1 << 18, "%s:Boost UVP INT"},      {1 << 19, "%s:Boost OC INT"},
                 {1 << 20, "%s:Boost StartErr INT"}, {kBoostFailed, "%s:Boost CBIGErr INT"}};
constexpr u32 kAllInterrupts = 0x003D'1010;

constexpr Setting kSettings[] = {{kPowerSupply, 0x000F'0700},
                                 {kClockDetection, 1},
                                 {kTemperatureWarning, 2000},
                                 {kBoostContinuous, 0x7000'0005}};
constexpr Setting kBrownOutSettings[] = {
    {kBrownOut, 0x4B4B'4132},        {kBrownOut + 0x04, 0x0C0C'0400}, {kBrownOutSoftStart, 0x0404'0400},
    {kBrownOut + 0x0C, 0x0202'0200}, {kBrownOut + 0x10, 0x0202'0201}, {kBrownOut + 0x14, 0x0101'0101},
    {kBrownOut + 0x18, 0x0C04'005A}, {kBrownOut + 0x1C, 0x0508'0704}, {kBrownOut + 0x20, 0x0000'0400}};

IoStatus configure_interrupts(bool on) {
  return change(kInterruptMask, kAllInterrupts, on ? 0 : kAllInterrupts);
}

IoStatus enable_pin_input(u32 pin, bool on) {
  constexpr u32 kPins = 8;
  if (pin - 1 >= kPins)
    return node_failure(Failed::condition, "(inGpioId > 0) && (inGpioId <= kCS35L92GPIOCount)",
                        IoStatus::bad_argument);
  return change(kPinInputs, 1 << (pin - 1), on ? ~0u : 0);
}
}  // namespace

IoStatus AmplifierChip::init(RunLoop& run_loop) {
  run_loop_ = &run_loop;
  reset_.init<&AmplifierChip::request_reset>(this);
  start_.init<&AmplifierChip::initHardware>(this);
  interrupt_.init<&AmplifierChip::take_interrupt>(this);
  run_loop.addEventSource(interrupt_);
  run_loop.addEventSource(reset_);
  run_loop.addEventSource(start_);
  programmer_.init(run_loop);
  return IoStatus::ok;
}

void AmplifierChip::controllerReady() { request_reset(); }

void AmplifierChip::request_reset() {
  const auto answer = [](void* context, IoStatus status, const void*, u64) {
    auto& self = *static_cast<AmplifierChip*>(context);
    self.run_loop_->run([&self, status] { self.take_reset(status); });
  };
  HMX_board_smc_gpio_write(kResetOutput, kReleased, answer, this);
}

void AmplifierChip::take_reset(IoStatus status) {
  constexpr u32 kMostFailures = 5;
  if (status == IoStatus::ok) return failed_resets_ = 0, start_.after(kStartTime);
  if (failed_resets_++ <= kMostFailures) return reset_.after(kResetPause);
  HMX_log(kLogError, "%s::%s(remoteGPIO=%d, State=0x%x) failed. Aborting error:0x%x", kName,
          "notifyRemoteGPIOCallback", kResetOutput, kReleased, static_cast<u32>(status));
}

void AmplifierChip::initHardware() {
  trace(AudioEvent::amplifier_started, record->identifier);
  if (bring_up() != IoStatus::ok) return;
  is_ready_ = true;
  if (is_host_awake_) ignore(hold_for_host(true));
  programmer_.start();
}

IoStatus AmplifierChip::identify() {
  constexpr u32 kMask = 0x00FF'FFF0, kExpected = 0x0035'A920;
  u32 identity, revision;
  IoStatus status = read(kIdentity, identity);
  if (status == IoStatus::ok) status = read(kRevision, revision);
  return status != IoStatus::ok || (identity & kMask) == (kExpected & kMask) ? status : IoStatus::not_ready;
}

IoStatus AmplifierChip::configure_power() {
  IoStatus status = write(kSettings);
  if (status == IoStatus::ok) status = calibration_.configureBoostCoefficients();
  if (status == IoStatus::ok) status = write(kBrownOutSettings);
  return status == IoStatus::ok ? configure_interrupts(true) : status;
}

IoStatus AmplifierChip::enable_interrupts() {
  const IoStatus status = node_failure(Failed::call, "_clearInterrupts()", clearInterrupts());
  if (status == IoStatus::ok) interrupt_.enable();
  return status;
}

IoStatus AmplifierChip::bring_up() {
  constexpr struct {
    const char* text;
    IoStatus (AmplifierChip::*run)();
  } kSteps[] = {{"_ping()", &AmplifierChip::identify},
                {"_configurePowerTop()", &AmplifierChip::configure_power},
                {"_enableInterrupts()", &AmplifierChip::enable_interrupts},
                {"_configureAmpTop(false)", &AmplifierChip::release_top}};
  for (const auto& [text, run] : kSteps)
    if (const IoStatus status = (this->*run)(); status != IoStatus::ok)
      return node_failure(Failed::call, text, status, "_initHardware");
  return IoStatus::ok;
}

void AmplifierChip::take_interrupt() { ignore(clearInterrupts()); }

// A boost converter that has given up is started again.
IoStatus AmplifierChip::clearInterrupts() {
  u32 events;
  IoStatus status = read(kInterrupts, events);
  if (status == IoStatus::ok) status = write(kInterrupts, events);
  if (status != IoStatus::ok) return HMX_failure(status);
  trace(AudioEvent::amplifier_event, record->identifier, events);
  has_clock_ |= (events & kClockIsReady) != 0;
  for (const auto& [bit, text] : kWarnings)
    if (events & bit) HMX_log(kLogError, text, kName);
  if (!(events & kBoostFailed) || !is_held_for_host_) return IoStatus::ok;
  status = hold_for_host(false);
  return status == IoStatus::ok ? hold_for_host(true) : status;
}

bool AmplifierChip::isClockReady() {
  constexpr int kMostReads = 12;
  constexpr u32 kPause = 1000;
  for (int reads = 0; is_ready_ && !has_clock_ && reads < kMostReads; ++reads) {
    u32 events = 0;
    if (read(kInterrupts, events) != IoStatus::ok) continue;
    has_clock_ = events & kClockIsLocked;
    if (!has_clock_) HMX_sleep_us(kPause);
  }
  return is_ready_ && has_clock_;
}

// What the chip needs to answer the host's own triggers stays on while that is awake.
IoStatus AmplifierChip::hold_for_host(bool on) {
  if (is_held_for_host_ == on) return IoStatus::ok;
  IoStatus status = power_.enableBoostBypass(on);
  if (status != IoStatus::ok) return HMX_failure(status);
  if (status = power_.configureAmpTop(on); status != IoStatus::ok) {
    ignore(power_.enableBoostBypass(!on));
    return HMX_failure(status);
  }
  is_held_for_host_ = on;
  return IoStatus::ok;
}

void AmplifierChip::hostPowerChanged(bool is_awake) {
  is_host_awake_ = is_awake;
  if (is_awake) trace(AudioEvent::host_woke, record->identifier);
  ignore(node_failure(Failed::call,
                      is_awake ? "setState(kCS35L92EventApWake)" : "setState(kCS35L92EventApSleep)",
                      setState(is_awake ? kHostWakes : kHostSleeps), "notificationCallback"));
}

IoStatus AmplifierChip::enable(u32 channels, bool on) {
  if (!on && is_low_power_) return IoStatus::ok;
  if (!isClockReady()) return node_failure(Failed::call, "kIOReturnUnsupported", IoStatus::unsupported);
  return power_.enableAmpHW(channels, on);
}

IoStatus AmplifierChip::setState(Event event) {
  switch (event) {
    case kAmp1On:
    case kAmp2On:
    case kAmp12On: return enable(event - kAmp1On + 1, true);
    case kAmp1Off:
    case kAmp2Off:
    case kAmp12Off: return enable(event - kAmp1Off + 1, false);
    case kAmp1Ready:
    case kAmp2Ready:
    case kAmp12Ready: return power_.getAmpHWReady(event - kAmp1Ready + 1);
    case kLowPower: return enter_low_power();
    case kNoLowPower:
      HMX_log(kLogError, "%s::%s Please reboot to disable LPEM on Ulmis driver", kName,
              "_enableLowPowerMode");
      return IoStatus::ok;
    case kHostWakes:
    case kHostSleeps: return is_ready_ ? hold_for_host(event == kHostWakes) : IoStatus::ok;
    default: return IoStatus::unsupported;
  }
}

// The system goes down. From now on only the chip's pins start what it has in its memory.
IoStatus AmplifierChip::enter_low_power() {
  constexpr u32 kClockPin = 5;
  programmer_.stop();
  is_ready_ = false;
  IoStatus status = power_.turn_off();
  if (status == IoStatus::ok) status = write(kBrownOutSoftStart, 0);
  if (status == IoStatus::ok) status = enable_pin_input(kClockPin, true);
  for (const u32 pin : amplifier_trigger_pins())
    if (status == IoStatus::ok) status = enable_pin_input(pin, true);
  if (status == IoStatus::ok) status = configure_interrupts(false);
  return status == IoStatus::ok ? status : HMX_failure(status);
}

void AmplifierChip::propertyChangeNotification(u32 node, u32, Bytes packet) {
  Bytes asset;
  if (unpack_asset(packet, asset) != IoStatus::ok) return;
  ignore(node == 'lpeM' ? programmer_.take_waveform(asset) : programmer_.take_sequence(asset));
}

IoStatus AmplifierChip::readRegister(Bytes address, std::span<std::byte> data) {
  Reader reader(address);
  u32 number = reader.read<u32>();
  if (reader.failed()) return IoStatus::bad_argument;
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
  if (reader.failed()) return IoStatus::bad_argument;
  for (; values.left() >= sizeof number; number += sizeof number)
    if (const IoStatus status = write(number, values.read<u32>()); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

// Start of the amplifier: the system management controller releases the amplifier's reset, then the settings are
// written.
#include "hub/audio/amplifier/chip.h"
#include "hub/audio/amplifier/registers.h"
#include "hub/audio/failure.h"
#include "hub/audio/service.h"
#include "hub/audio/trace.h"
#include "hub/framework/board/smc_outputs.h"
#include "hub/framework/log.h"

using namespace amplifier;

namespace {
constexpr u64 kResetRetryDelay = 50'000, kStartDelay = 1300;  // in microseconds
// Output of the system management controller, and its value that releases the amplifier's reset.
constexpr u32 kResetPinNumber = 0, kResetReleasedState = 0x101;

constexpr Setting kStartSettings[] = {{kPowerSupply, 0x000F'0700},
                                      {kClockDetection, 1},
                                      {kTemperatureWarning, 2000},
                                      {kBoostContinuous, 0x7000'0005}};
constexpr Setting kBrownOutSettings[] = {
    {kBrownOut, 0x4B4B'4132},        {kBrownOut + 0x04, 0x0C0C'0400}, {kBrownOutSoftStart, 0x0404'0400},
    {kBrownOut + 0x0C, 0x0202'0200}, {kBrownOut + 0x10, 0x0202'0201}, {kBrownOut + 0x14, 0x0101'0101},
    {kBrownOut + 0x18, 0x0C04'005A}, {kBrownOut + 0x1C, 0x0508'0704}, {kBrownOut + 0x20, 0x0000'0400}};
}  // namespace

// Called after a start of the system management controller, which then holds the amplifier in reset.
void AmplifierChip::on_controller_ready() {
  if (phase_ != Phase::low_power) request_reset();
}

void AmplifierChip::request_reset() {
  const auto answer = [](void* context, IoStatus status, const void*, u64) {
    auto& self = *static_cast<AmplifierChip*>(context);
    self.run_loop_->run([&self, status] { self.on_reset_done(status); });
  };
  if (phase_ != Phase::ready) phase_ = Phase::waiting_for_reset_release;
  power_.has_clock = false;  // requests thus wait until the chip answers again
  HMX_board_smc_gpio_write(kResetPinNumber, kResetReleasedState, answer, this);
}

void AmplifierChip::on_reset_done(IoStatus status) {
  constexpr u32 kMaxFailures = 5;
  if (phase_ == Phase::low_power) return;
  if (status != IoStatus::ok && failed_resets_++ <= kMaxFailures)
    return reset_.signal_after(kResetRetryDelay);
  failed_resets_ = 0;
  reset_.stop();  // a retry of an older request would restart the chip again
  if (status == IoStatus::ok) return start_.signal_after(kStartDelay);
  phase_ = Phase::reset_failed;
  HMX_log(kLogAudioError, "%s::%s(remoteGPIO=%d, State=0x%x) failed. Aborting error:0x%x", kName,
          "notifyRemoteGPIOCallback", kResetPinNumber, kResetReleasedState, static_cast<u32>(status));
}

void AmplifierChip::init_hardware() {
  if (phase_ != Phase::low_power) ignore(start_chip());
}

// Configures the chip after a reset, and switches on the parts that its clients need.
IoStatus AmplifierChip::start_chip() {
  trace(AudioEvent::amplifier_started, record->identifier);
  IoStatus status = bring_up();
  if (status == IoStatus::ok) status = power_.update();
  phase_ = status == IoStatus::ok ? Phase::ready : Phase::start_failed;
  if (phase_ == Phase::ready) {
    start_.stop();  // a request can start the chip before `kStartDelay` has ended
    programmer_.start();
  } else {
    schedule_audio_node_retry();
  }
  return status;
}

IoStatus AmplifierChip::identify() {
  constexpr u32 kMask = 0x00FF'FFF0, kExpected = 0x0035'A920;
  u32 identity, revision;
  IoStatus status = read(kDeviceId, identity);
  if (status == IoStatus::ok) status = read(amplifier::kRevision, revision);
  return status != IoStatus::ok || (identity & kMask) == (kExpected & kMask) ? status : IoStatus::not_ready;
}

// Writes the settings, then the interrupt mask. Once the chip has been ready, each further start writes the mask first,
// so that the chip's next use notices another power loss during the configuration.
IoStatus AmplifierChip::configure_power() {
  const bool is_restart = programmer_.has_started();
  IoStatus status = is_restart ? configure_interrupts(true) : IoStatus::ok;
  if (status == IoStatus::ok) status = power_.reset();
  if (status == IoStatus::ok) status = write_settings();
  return status == IoStatus::ok && !is_restart ? configure_interrupts(true) : status;
}
IoStatus AmplifierChip::write_settings() {
  IoStatus status = write(kStartSettings);
  if (status == IoStatus::ok) status = calibration_.configure_boost_coefficients();
  return status == IoStatus::ok ? write(kBrownOutSettings) : status;
}

// Enables the chip's interrupts and clears older events.
IoStatus AmplifierChip::enable_interrupts() {
  interrupt_.enable();
  return log_node_failure(FailureKind::call, "_clearInterrupts()", clear_interrupts());
}

IoStatus AmplifierChip::bring_up() {
  constexpr struct {
    const char* text;
    IoStatus (AmplifierChip::*run)();
  } kSteps[] = {{"_ping()", &AmplifierChip::identify},
                {"_configurePowerTop()", &AmplifierChip::configure_power},
                {"_enableInterrupts()", &AmplifierChip::enable_interrupts}};
  for (const auto& [text, run] : kSteps)
    if (const IoStatus status = (this->*run)(); status != IoStatus::ok)
      return log_node_failure(FailureKind::call, text, status, "_initHardware");
  return IoStatus::ok;
}

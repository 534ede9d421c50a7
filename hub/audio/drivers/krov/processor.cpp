#include "hub/audio/drivers/krov/processor.h"

#include "hub/audio/drivers/krov/composite.h"
#include "hub/audio/drivers/krov/haptic_stream.h"
#include "hub/audio/failure.h"
#include "hub/audio/trace.h"
#include "hub/framework/log.h"
#include "kernel/crash.h"

namespace krov {
// Executes steps until one fails. The start and the end of an operation are traced for the host.
class AudioProcessorControl::Operation {
 public:
  static constexpr AudioEvent kNoEvent{};

  Operation(const AudioProcessorControl& control, AudioEvent event, u32 size = 0)
      : is_debugged_(control.is_debugged_), event_(event) {
    if (event_ != kNoEvent) trace(event_, kName, 1, size);
  }
  ~Operation() {
    if (event_ != kNoEvent) trace(event_, kName, 0, static_cast<u32>(status_));
  }
  Operation(const Operation&) = delete;

  bool check_step(const char* step, IoStatus status, const char* function = __builtin_FUNCTION(),
                  int line = __builtin_LINE()) {
    if (status != IoStatus::ok && is_debugged_)
      KSQ_abort("KessaAudioDrivers panicked.. condition failed: (%s) != 0", step);
    status_ = first_failure(status_, log_driver_failure(FailureKind::call, step, status, function, line));
    return status == IoStatus::ok;
  }
  IoStatus status() const { return status_; }

 private:
  static constexpr u32 kName = 'lhac';

  const bool is_debugged_;
  const AudioEvent event_;
  IoStatus status_ = IoStatus::ok;
};

constinit AudioProcessorControl audio_processor_control(haptic_stream);

void AudioProcessorControl::setIsDebugEnabled(bool on) {
  is_debugged_ = on;
  stream_.setIsDebugEnabled(on);
}

IoStatus AudioProcessorControl::configure(Bytes firmware) {
  const LockGuard guard(audio_drivers_lock);
  if (is_on()) return log_driver_failure(FailureKind::call, "_getNextState(kConfigure)", IoStatus::not_found);
  Operation operation(*this, AudioEvent::processor_firmware_loaded, kMaxRecordBytes);
  is_configured_ =
      operation.check_step("mKROVComposite.powerEnable(true)", composite.powerEnable(true)) &&
      operation.check_step("mKROV.enable(true)",
                           core_.enable(true, [](bool on) { return core.enable(on); })) &&
      (!stream_.isClockGenEnabled() ||
       operation.check_step(
           "mMCAStream->enableClockGen(true)",
           clock_generator_.enable(true, [this](bool on) { return stream_.enableClockGen(on); }))) &&
      operation.check_step("mKROV.reset()", core.reset()) &&
      operation.check_step("mKROV.setMaxHeapSize(config->_maxHeapSize)",
                           core.setMaxHeapSize(kMaxRecordBytes)) &&
      operation.check_step("mKROV.loadFirmware(config->_firmwareData, config->_firmwareLength)",
                           core.loadFirmware(firmware)) &&
      operation.check_step(
          "mKROVComposite.setConfig(config->_krovConnectConfig, config->_krovConnectConfigSize)",
          composite.setConfig(bytes_of(kAmplifierFifoConnectionConfig))) &&
      operation.check_step("mKROVComposite.configure()", composite.configure());
  if (!is_configured_) release(operation);
  return log_driver_failure(FailureKind::call, "_stateConfigure(config)", operation.status());
}

void AudioProcessorControl::release(Operation& operation) {
  if (composite.isPowered())
    operation.check_step("mKROVComposite.powerEnable(false)", composite.powerEnable(false));
  if (composite.isConfigSet()) operation.check_step("mKROVComposite.clearConfig()", composite.clearConfig());
  operation.check_step("mMCAStream->enableClockGen(false)", clock_generator_.enable(false, [this](bool on) {
    return stream_.enableClockGen(on);
  }));
  operation.check_step("mKROV.enable(false)", core_.enable(false, [](bool on) { return core.enable(on); }));
  is_configured_ = composite.isPowered() || composite.isConfigSet() || clock_generator_ || core_;
}

IoStatus AudioProcessorControl::enable(bool on) {
  const LockGuard guard(audio_drivers_lock);
  if (!on) return log_driver_failure(FailureKind::condition, "!(inEnable == false)", IoStatus::bad_argument);
  if (!is_configured_ || is_enabled_)
    return log_driver_failure(FailureKind::call, "_getNextState(kEnable)", IoStatus::not_found);
  Operation operation(*this, AudioEvent::processor_enabled);
  is_enabled_ = operation.check_step("mMCAStream->startData(true)", stream_.startData(true)) &&
                operation.check_step("mKROVComposite.enable(true)", composite.enable(true)) &&
                operation.check_step("mKROVComposite.primeFIFO()", composite.primeFIFO());
  if (!is_enabled_) stop_data_stream(operation);
  return log_driver_failure(FailureKind::call, "_stateEnable(true)", operation.status());
}

void AudioProcessorControl::stop_data_stream(Operation& operation) {
  if (stream_.isDataStarted()) operation.check_step("mMCAStream->startData(false)", stream_.startData(false));
  if (composite.isEnabled() && operation.check_step("mKROVComposite.enable(false)", composite.enable(false)))
    operation.check_step("mKROVComposite.primeFIFO()", composite.primeFIFO());
  is_enabled_ = stream_.isDataStarted() || composite.isEnabled();
}

IoStatus AudioProcessorControl::enableSyncClocks(bool on) {
  const LockGuard guard(audio_drivers_lock);
  if (!on) return log_driver_failure(FailureKind::condition, "!(inEnable == false)", IoStatus::bad_argument);
  if (!is_configured_ || has_clocks_)
    return log_driver_failure(FailureKind::call, "_getNextState(kEnableSyncClocks)", IoStatus::not_found);
  Operation operation(*this, Operation::kNoEvent);
  has_clocks_ = operation.check_step("mMCAStream->enableSyncClocks(true)", stream_.enableSyncClocks(true));
  return log_driver_failure(FailureKind::call, "_stateEnableSyncClocks(true)", operation.status());
}

IoStatus AudioProcessorControl::reset() {
  const LockGuard guard(audio_drivers_lock);
  if (!is_on()) {
    HMX_log(kLogAudioError, "Invalid state transition");
    return IoStatus::bad_argument;
  }
  IoStatus status = IoStatus::ok;
  if (has_clocks_) {
    Operation operation(*this, Operation::kNoEvent);
    has_clocks_ =
        !operation.check_step("mMCAStream->enableSyncClocks(false)", stream_.enableSyncClocks(false));
    status = operation.status();
  }
  if (is_enabled_) {
    Operation operation(*this, AudioEvent::processor_enabled);
    stop_data_stream(operation);
    status = first_failure(status, operation.status());
  }
  Operation operation(*this, AudioEvent::processor_reset);
  release(operation);
  return first_failure(status, operation.status());
}

IoStatus start(Bytes firmware) {
  if (firmware.empty())
    return log_node_failure(FailureKind::condition, "lKROVAudioControlConfig._firmwareLength > 0",
                            IoStatus::not_ready);
  const LockGuard guard(audio_drivers_lock);
  // First switches off everything that the last stop has left on.
  if (const IoStatus status = stop(); status != IoStatus::ok) return status;
  IoStatus status =
      log_node_failure(FailureKind::call, "mKROVAudioControl.configure(&lKROVAudioControlConfig)",
                       audio_processor_control.configure(firmware));
  if (status == IoStatus::ok)
    status = log_node_failure(FailureKind::call, "mKROVAudioControl.enable(true)",
                              audio_processor_control.enable(true));
  if (status == IoStatus::ok)
    status = log_node_failure(FailureKind::call, "mKROVAudioControl.enableSyncClocks(true)",
                              audio_processor_control.enableSyncClocks(true));
  if (status != IoStatus::ok) ignore(stop());
  return status;
}

IoStatus stop() {
  const LockGuard guard(audio_drivers_lock);
  if (!audio_processor_control.is_on()) return IoStatus::ok;
  return log_node_failure(FailureKind::call, "mKROVAudioControl.reset()", audio_processor_control.reset());
}
}  // namespace krov

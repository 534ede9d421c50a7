#include "hub/audio/exposure/engine.h"

#include "hub/audio/failure.h"
#include "hub/framework/log.h"

void ExposureEngine::Initialize(RunLoop& run_loop) {
  period_.init<&ExposureEngine::begin_period>(this);
  window_.init<&ExposureEngine::end_window>(this);
  run_loop.addEventSource(period_);
  run_loop.addEventSource(window_);
}

IoStatus ExposureEngine::RegisterEnvSenseInfoPriv(Delegate& owner, const MicrophoneInfo& microphone) {
  owner_ = &owner;
  return ConfigureDosimetry({}, microphone);
}

IoStatus ExposureEngine::ConfigureDosimetry(const ExposureConfiguration& wanted,
                                            const MicrophoneInfo& microphone) {
  return log_driver_failure(FailureKind::call, "_updateConfig(inConfig, inSampleRate)",
                            measurement.configure(wanted, microphone));
}

// Starts measuring. If the microphone cannot be started, this is tried again in each period.
IoStatus ExposureEngine::StartDosimetry() {
  state_ = State::running;
  period_.signal_every(u64{measurement.configuration().period} * 1000);
  ignore(acquire_input());
  return IoStatus::ok;
}

IoStatus ExposureEngine::ResetDosimetry() {
  period_.stop();
  window_.stop();
  state_ = State::idle;
  const IoStatus status = release_input();
  measurement.reset();
  return status;
}

void ExposureEngine::Process(std::span<const s16> samples, bool is_disturbed) {
  if (state_ == State::running) measurement.add_samples(samples, is_disturbed);
}

// Switches the microphone on. Other events are handled while it starts, so it may no longer be needed when it is ready.
// A partly started microphone is released as well.
IoStatus ExposureEngine::acquire_input() {
  IoStatus status = IoStatus::busy;
  if (!is_paused_) {
    has_input_ = true;
    status = owner_->enable_input(true);
    if (status == IoStatus::ok && state_ == State::running) return status;
  }
  ignore(release_input());
  return status;
}

// Releases the microphone. If this fails, the next call tries again.
IoStatus ExposureEngine::release_input() {
  if (!has_input_) return IoStatus::ok;
  const IoStatus status = owner_->enable_input(false);
  has_input_ = status != IoStatus::ok;
  return status;
}

void ExposureEngine::begin_period() {
  const IoStatus status = acquire_input();
  if (state_ != State::running) return;
  if (status != IoStatus::ok) {
    measurement.count_missed_period();
    if (status != IoStatus::busy)
      HMX_log(kLogAudioError, "enableDosimetryInput failed, %s() line %d, status: 0x%x",
              "dosimetryPeriodTimer", __LINE__, static_cast<u32>(status));
  } else if (measurement.is_continuous()) {
    finish(measurement.configuration().period);
  } else {
    window_.signal_after(u64{measurement.microphone_on_time()} * 1000);
  }
}

void ExposureEngine::end_window() {
  ignore(release_input());
  if (state_ == State::running) finish(measurement.microphone_on_time());
}

void ExposureEngine::finish(u32 elapsed) {
  const auto event = measurement.finish(HMX_get_time(), elapsed);
  const IoStatus status = event ? owner_->send_event(*event) : IoStatus::ok;
  if (status != IoStatus::ok)
    HMX_log(kLogAudioError, "EnvSense: send event callback failed w/ status = %d", static_cast<int>(status));
}

#include "hub/audio/microphone/hardware.h"

#include "hub/audio/drivers/shim_channel.h"
#include "hub/audio/failure.h"
#include "hub/framework/time.h"

IoStatus MicrophoneHardware::change_clock(const ClockSettings& wanted) {
  const bool interrupts = wanted.frequency != clock_.frequency;
  const bool is_left_on = !clock_.frequency && is_left_on_;
  const IoStatus stopped = interrupts || is_left_on ? stop_clock() : IoStatus::ok;
  if (!wanted.frequency) return stopped;
  if (wanted == clock_) return IoStatus::ok;
  IoStatus status = configure_clock(wanted);
  if (status == IoStatus::ok && interrupts) status = start_clock();
  if (status == IoStatus::ok) clock_ = wanted;
  return status;
}

IoStatus MicrophoneHardware::configure_clock(const ClockSettings& wanted) {
  constexpr u32 kReference = 24'000'000;
  const u32 frequencies[] = {kReference, wanted.frequency};
  const bool is_direct = wanted.source == 'xi0 ';
  return log_node_failure(FailureKind::call, "mPdmStream.configClk(clkCfg)",
                          stream_.configClk(is_direct ? ClockBlockId::xi0 : ClockBlockId::plla,
                                            std::span(frequencies).subspan(is_direct)));
}

IoStatus MicrophoneHardware::start_clock() {
  IoStatus status = shim_.enable(true, [](bool on) { return audio_shim.enable(on); });
  if (status == IoStatus::ok)
    status = log_node_failure(FailureKind::call, "mPdmStream.enableClk(inEnable)", stream_.enableClk(true));
  if (status != IoStatus::ok) ignore(stop_clock());
  clock_started_ = HMX_get_time();
  return status;
}

IoStatus MicrophoneHardware::stop_clock() {
  clock_ = {};
  const IoStatus status =
      log_node_failure(FailureKind::call, "mPdmStream.enableClk(inEnable)", stream_.enableClk(false));
  is_left_on_ = status != IoStatus::ok;
  return first_failure(status, shim_.enable(false, [](bool on) { return audio_shim.enable(on); }));
}

IoStatus MicrophoneHardware::configure_samples(const MicrophoneSettings& settings,
                                               const DecimatorFilter& filter, u32 rate) {
  constexpr u32 kChannels = 1;
  const ShimChannelConfig transfer{.burst = filter.burst, .bits = 16};
  u32 ratio = 0;
  IoStatus status = log_node_failure(FailureKind::call, "mRxShim.setConfig(&shimCfg, sizeof(shimCfg))",
                                     microphone_shim_channel.reconfigure(bytes_of(transfer)));
  if (status == IoStatus::ok)
    status = log_node_failure(FailureKind::call, "mPdmStream.configData(pdmDataCfg)",
                              stream_.configData(kChannels, filter, settings.channels));
  if (status == IoStatus::ok)
    status = log_node_failure(FailureKind::call, "mPdmStream.getDecimatorRatio(decimatorRatio)",
                              stream_.getDecimatorRatio(ratio));
  if (status == IoStatus::ok && clock_.frequency / ratio != rate)
    status =
        log_node_failure(FailureKind::condition, "!(mDownstreamFormat.mSampleRate != freq / decimatorRatio)",
                         IoStatus::not_permitted);
  return status;
}

// Starts the samples. The FIFO must run before the first sample arrives.
IoStatus MicrophoneHardware::start_samples(const MicrophoneSettings& settings, const DecimatorFilter& filter,
                                           u32 rate) {
  // Without the clock, the registers cannot be accessed.
  if (!clock_.frequency)
    return log_node_failure(FailureKind::condition, "mIsClkCfgSet", IoStatus::not_permitted);
  IoStatus status = configure_samples(settings, filter, rate);
  if (status != IoStatus::ok) return status;
  status = log_node_failure(FailureKind::call, "mRxShim.reset()", microphone_shim_channel.reset());
  if (status == IoStatus::ok)
    status =
        log_node_failure(FailureKind::call, "mRxShim.enable(true)", microphone_shim_channel.enable(true));
  if (status == IoStatus::ok)
    status = log_node_failure(FailureKind::call, "mPdmStream.enableData(true)", stream_.enableData(true));
  provides_samples_ = status == IoStatus::ok;
  if (!provides_samples_) ignore(stop_samples());
  return status;
}

IoStatus MicrophoneHardware::stop_samples() {
  provides_samples_ = false;
  const IoStatus status =
      log_node_failure(FailureKind::call, "mRxShim.enable(false)", microphone_shim_channel.enable(false));
  return first_failure(
      status, log_node_failure(FailureKind::call, "mPdmStream.enableData(false)", stream_.enableData(false)));
}

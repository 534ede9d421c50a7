#include "hub/audio/drivers/pdm_stream.h"

#include "hub/audio/drivers/gpio.h"
#include "hub/audio/failure.h"

namespace {
using enum ClockBlockId;

struct MicrophonePin {
  u32 pin, running, stopped;  // `running` and `stopped` are pin modes
};
constexpr MicrophonePin kMicrophonePins[] = {{41, 0x08, 0x0B}, {42, 0x08, 0x0B}};

IoStatus configure_microphone_pins(bool on) {
  IoStatus status = IoStatus::ok;
  for (const auto& [pin, running, stopped] : kMicrophonePins)
    status = first_failure(status, audio_gpio.setMode(pin, on ? running : stopped));
  return status;
}
}  // namespace

// Configures the microphone's clock. The reference clock has to run during the configuration, and is switched off again
// at the end.
IoStatus PDMStream::configClk(ClockBlockId source, std::span<const u32> frequencies) {
  const bool is_direct = source == xi0;
  if (frequencies.size() != (is_direct ? 1 : 2))
    return log_driver_failure(FailureKind::condition,
                              "!(numOfDivStagesExpected != inClkCfg.numDivStagesUsed)",
                              IoStatus::bad_argument);
  IoStatus status = is_direct ? IoStatus::ok : configure({ref0, {source, frequencies[0]}});
  if (status == IoStatus::ok) status = reference_.enable(true);
  if (status != IoStatus::ok) return status;
  const ClockSetup settings[] = {
      {pre0, {is_direct ? xi0 : ref0}}, {dvn0, {pre0, frequencies.back()}}, {in0, {dvn0}}};
  status = configure(settings);
  ignore(reference_.enable(false));
  if (status == IoStatus::ok && clock_state_ == State::off) clock_state_ = State::configured;
  return status;
}

IoStatus PDMStream::enableClk(bool on) {
  if (!on) return stop_clock();
  if (clock_state_ == State::running) return IoStatus::ok;
  if (clock_state_ == State::off)
    return log_driver_failure(FailureKind::condition, "mIsClkCfgSet", IoStatus::not_permitted);
  const IoStatus status = start_clock();
  if (status == IoStatus::ok)
    clock_state_ = State::running;
  else
    ignore(stop_clock());
  return status;
}

IoStatus PDMStream::start_clock() {
  IoStatus status = configure_microphone_pins(true);
  if (status == IoStatus::ok) status = clock_.enable(true);
  if (status == IoStatus::ok) status = data_clocks_.enable(true);
  return status == IoStatus::ok ? pdm_interface.enableClock(true) : status;
}

IoStatus PDMStream::stop_clock() {
  if (clock_state_ == State::running) clock_state_ = State::configured;
  IoStatus status = pdm_interface.enableClock(false);
  status = first_failure(status, data_clocks_.enable(false));
  status = first_failure(status, configure_microphone_pins(false));
  status = first_failure(status, clock_.enable(false));
  return first_failure(status, reference_.enable(false));
}

IoStatus PDMStream::configData(u32 channels, const DecimatorFilter& filter, const Channels& settings) {
  constexpr u32 kWord = 32;  // size of a FIFO word in bits; the samples are in the upper bits
  if (data_state_ == State::running)
    return log_driver_failure(FailureKind::condition, "!(mIsDataEnabled)", IoStatus::not_permitted);
  const PdmInterfaceConfiguration samples{
      .channels = channels, .shift = static_cast<u8>(kWord - filter.sample_bits), .burst = filter.burst};
  IoStatus status = pdm_interface.reset();
  if (status == IoStatus::ok) status = pdm_interface.reconfigure(bytes_of(samples));
  if (status == IoStatus::ok && channels != 1)
    status = log_driver_failure(FailureKind::pointer, "dec", IoStatus::no_mapping);
  if (status == IoStatus::ok)
    status = pdm_decimator.reconfigure(bytes_of(DecimatorConfiguration{&filter, &settings[0]}));
  data_state_ = status == IoStatus::ok ? State::configured : State::off;
  return status;
}

// Starts or stops the samples. A decimator that could not be stopped is reset before it starts again.
IoStatus PDMStream::enableData(bool on) {
  if (on == (data_state_ == State::running)) return IoStatus::ok;
  if (on && data_state_ == State::off)
    return log_driver_failure(FailureKind::condition, "mIsDataCfgSet", IoStatus::not_permitted);
  IoStatus status = on ? pdm_decimator.enable(true) : IoStatus::ok;
  if (status == IoStatus::ok) status = pdm_interface.enable(on);
  data_state_ = on && status == IoStatus::ok ? State::running : State::off;
  if (data_state_ == State::running) return status;
  if (on) ignore(pdm_interface.enable(false));
  return first_failure(status, pdm_decimator.enable(false));
}

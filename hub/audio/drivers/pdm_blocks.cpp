#include "hub/audio/drivers/pdm_blocks.h"

#include <algorithm>

#include "hub/audio/drivers/pdm_registers.h"
#include "hub/audio/drivers/windows.h"
#include "hub/audio/failure.h"

namespace {
constexpr SoCBusHandler kInterface(AudioRegisterWindow::microphone),
    kDecimator(AudioRegisterWindow::decimator);
}

constinit PdmInterface pdm_interface;
constinit Decimator pdm_decimator(0);

bool PdmInterface::is_valid(const PdmInterfaceConfiguration& configuration) const {
  const u32 count = kInterface.read<pdm::Capabilities>().channels;
  const u32 supported = count > 31 ? ~0u : (1u << count) - 1;
  return (configuration.burst == 1 || configuration.burst == 2 || configuration.burst == 4) &&
         configuration.shift < 32 && !(configuration.channels & ~supported);
}

IoStatus PdmInterface::perform_reset() {
  pdm::FifoControl flush;
  flush.flush = 1;
  kInterface.write(flush);
  const IoStatus status = kInterface.pollForValue(flush.offset, flush.word, 0);
  if (status != IoStatus::ok) return status;
  pdm::Reset reset;
  reset.reset = 1;
  kInterface.write(reset);
  return kInterface.pollForValue(reset.offset, reset.word, 0);
}

IoStatus PdmInterface::perform_configure() {
  kInterface.modify<pdm::Configuration>(
      [this](auto& configuration) { configuration.channels = settings_.channels; });
  pdm::FifoShift shift;
  shift.receive = settings_.shift;
  kInterface.write(shift);
  pdm::ReceiveConfiguration receive;
  receive.restarts = receive.dma = 1;
  kInterface.write(receive);
  pdm::ReceiveFifoLevels levels;
  levels.low = settings_.burst;
  levels.high = settings_.burst - 1u;
  kInterface.write(levels);
  pdm::InterruptMask masked;
  masked.high_water = masked.overflow = masked.underflow = 1;
  kInterface.write(masked);
  return IoStatus::ok;
}

IoStatus PdmInterface::perform_enable(bool on) {
  kInterface.modify<pdm::Configuration>([on](auto& configuration) {
    configuration.start = on;
    configuration.stop = !on;
    configuration.by_software = 1;
  });
  pdm::Status running;
  running.running = 1;
  return kInterface.pollForValue(running.offset, running.word, on ? running.word : 0);
}

bool Decimator::is_valid(const DecimatorConfiguration& configuration) const {
  constexpr u8 kMaxRatio = 63, kMaxLength = 127;
  return configuration.filter && configuration.channel &&
         std::ranges::all_of(configuration.filter->ratios,
                             [](u8 ratio) { return ratio && ratio <= kMaxRatio; }) &&
         std::ranges::all_of(configuration.filter->lengths, [](u8 length) { return length <= kMaxLength; }) &&
         configuration.filter->coefficient_count <= configuration.filter->coefficients.size();
}

IoStatus Decimator::perform_configure() {
  const auto& [filter, channel] = settings_;
  kDecimator.write(decimator::ClockGating{decimator::ClockGating::kAllBits});
  decimator::Input input;
  input.has_negative_polarity = channel->has_negative_polarity;
  input.phase = channel->phase;
  kDecimator.write(input);
  decimator::Rate rate;
  rate.total_minus_1 = filter->ratio() - 1;
  rate.first = filter->ratios[0];
  rate.second = filter->ratios[1];
  rate.third = filter->ratios[2];
  kDecimator.write(rate);
  decimator::StageLengths lengths;
  lengths.first = filter->lengths[0];
  lengths.second = filter->lengths[1];
  lengths.third = filter->lengths[2];
  kDecimator.write(lengths);
  for (u32 i = 0; i < filter->coefficient_count; ++i)
    kDecimator.writeReg(decimator::kCoefficientsOffset + 4 * i, static_cast<u32>(filter->coefficients[i]));
  return IoStatus::ok;
}

IoStatus Decimator::perform_enable(bool on) {
  if (on)
    for (const u32 clear : {1, 0}) kDecimator.write(decimator::ClearStatus{clear});
  return IoStatus::ok;
}

IoStatus Decimator::getDecimatorRatio(u32& ratio) const {
  const LockGuard guard(audio_drivers_lock);
  if (!isConfigSet())
    return log_driver_failure(FailureKind::condition, "isConfigSet()", IoStatus::bad_argument);
  ratio = settings_.filter->ratio();
  return IoStatus::ok;
}

#include "hub/audio/drivers/pdm_stream.h"

#include "hub/audio/drivers/pdm_registers.h"
#include "hub/audio/failure.h"

namespace {
using enum Block;

// Between an oscillator other than the crystal and the divider.
constexpr u32 kReferenceFrequency = 24'000'000;
constexpr Block kClock[] = {reference0, ref0, pre0, dvn0, in0};
constexpr Block kDataClocks[] = {low_power_decimator, appd, lpdc, pclk, sns2};

template <typename Register, typename Condition>
IoStatus wait_until(Registers window, Condition holds) {
  constexpr int kMostReads = 100;
  for (int i = 0; i < kMostReads; ++i)
    if (holds(read<Register>(window))) return IoStatus::ok;
  return driver_failure(Failed::call, "pollForValue", IoStatus::timed_out);
}

IoStatus reset_interface(Registers window) {
  pdm::FifoControl flush;
  flush.flush = 1;
  write(window, flush);
  const IoStatus status = wait_until<pdm::FifoControl>(window, [](auto now) { return !now.flush; });
  if (status != IoStatus::ok) return status;
  pdm::Reset reset;
  reset.reset = 1;
  write(window, reset);
  return wait_until<pdm::Reset>(window, [](auto now) { return !now.reset; });
}

void configure_interface(Registers window, const DecimatorFilter& filter) {
  modify<pdm::Configuration>(window, [](auto& configuration) { configuration.channels = 1; });
  pdm::FifoShift shift;
  shift.receive = 32 - filter.sample_bits;
  write(window, shift);
  pdm::ReceiveConfiguration receive;
  receive.restarts = receive.dma = 1;
  write(window, receive);
  pdm::ReceiveLevels levels;
  levels.low = filter.burst;
  levels.high = filter.burst - 1;
  write(window, levels);
}

void configure_decimator(Registers window, const DecimatorFilter& filter) {
  write(window, decimator::ClockGating{decimator::ClockGating::kAll});
  decimator::Rate rate;
  rate.total_minus_1 = filter.ratio() - 1;
  rate.first = filter.ratios[0];
  rate.second = filter.ratios[1];
  rate.third = filter.ratios[2];
  write(window, rate);
  decimator::Lengths lengths;
  lengths.first = filter.lengths[0];
  lengths.second = filter.lengths[1];
  lengths.third = filter.lengths[2];
  write(window, lengths);
  for (u32 i = 0; i < filter.coefficient_count; ++i)
    write(window, decimator::Coefficient{static_cast<u32>(filter.coefficients[i])}, 4 * i);
}

bool is_valid(const DecimatorFilter& filter) {
  constexpr u32 kMostRatio = 63, kLongest = 127;
  for (const u8 ratio : filter.ratios)
    if (!ratio || ratio > kMostRatio) return false;
  for (const u8 length : filter.lengths)
    if (length > kLongest) return false;
  return (filter.burst == 1 || filter.burst == 2 || filter.burst == 4) && filter.sample_bits - 1u < 32 &&
         filter.coefficient_count <= filter.coefficients.size();
}
}  // namespace

// The reference is only needed while its followers are set.
IoStatus pdm_stream::configClk(Block source, u32 frequency) {
  const bool is_direct = source == xi0;
  if (!is_direct)
    if (const IoStatus status = configure({ref0, source, kReferenceFrequency}); status != IoStatus::ok)
      return status;
  constexpr Block kReference[] = {reference0, ref0};
  if (const IoStatus status = enable(kReference, true); status != IoStatus::ok) return status;
  const ClockChoice settings[] = {{pre0, is_direct ? xi0 : ref0}, {dvn0, pre0, frequency}, {in0, dvn0}};
  const IoStatus status = configure(settings);
  const IoStatus released = enable(kReference, false);
  return first_failure(status, released);
}

IoStatus pdm_stream::enableClk(bool on) {
  constexpr ClockChoice kSettings[] = {{appd, in0}, {lpdc, dvn0}, {sns2, plla, 48'000'000}};
  if (!on) {
    if (const IoStatus status = enable(kDataClocks, false); status != IoStatus::ok) return status;
    const IoStatus status = enable(kClock, false);
    if (status != IoStatus::ok) ignore(enable(kDataClocks, true));
    return status;
  }
  if (const IoStatus status = enable(kClock, true); status != IoStatus::ok) return status;
  IoStatus status = configure(kSettings);
  if (status == IoStatus::ok) status = enable(kDataClocks, true);
  if (status != IoStatus::ok) ignore(enable(kClock, false));
  return status;
}

IoStatus pdm_stream::configData(const DecimatorFilter& filter) {
  if (!is_valid(filter)) return IoStatus::bad_argument;
  const Registers interface = window_of(AudioWindow::microphone);
  if (const IoStatus status = reset_interface(interface); status != IoStatus::ok) return status;
  configure_interface(interface, filter);
  configure_decimator(window_of(AudioWindow::decimator), filter);
  return IoStatus::ok;
}

IoStatus pdm_stream::enableData(bool on) {
  if (on)
    for (const u32 clear : {1, 0}) write(window_of(AudioWindow::decimator), decimator::ClearStatus{clear});
  const Registers interface = window_of(AudioWindow::microphone);
  modify<pdm::Configuration>(interface, [on](auto& configuration) {
    configuration.start = on;
    configuration.stop = !on;
    configuration.by_software = 1;
  });
  return wait_until<pdm::Status>(interface, [on](auto now) { return now.running == on; });
}

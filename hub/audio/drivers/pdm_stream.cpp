#include "hub/audio/drivers/pdm_stream.h"

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/failure.h"

namespace {
using enum Block;

// Between an oscillator other than the crystal and the divider.
constexpr u32 kReferenceFrequency = 24'000'000;
constexpr Block kClock[] = {reference0, ref0, pre0, dvn0, in0};
constexpr Block kDataClocks[] = {low_power_decimator, appd, lpdc, pclk, sns2};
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
  static constexpr DecimatorChannel kChannel{};
  const PdmInterfaceConfiguration samples{
      .channels = 1, .shift = static_cast<u8>(32 - filter.sample_bits), .burst = filter.burst};
  IoStatus status = pdm_interface.reset();
  if (status == IoStatus::ok) status = pdm_interface.reconfigure(bytes_of(samples));
  if (status == IoStatus::ok)
    status = pdm_decimator.reconfigure(bytes_of(DecimatorConfiguration{&filter, &kChannel}));
  return status;
}

IoStatus pdm_stream::enableData(bool on) {
  Component* const blocks[] = {&pdm_decimator, &pdm_interface};
  return enable_in_order(std::size(blocks), on, [&](u64 i, bool on) { return blocks[i]->enable(on); });
}

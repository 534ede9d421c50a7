// A microphone's data path: pins, clock, and the blocks that convert the microphone's bits to samples. Each step
// requires the previous one:
//
//   stream.configClk(Block::xi0, {{960'000}});
//   stream.enableClk(true);
//   stream.configData(1, filter, channels);
//   stream.enableData(true);
//
// If switching on fails, nothing stays on. Switching off continues after a failure, and the next call repeats the steps
// that have failed.
#pragma once
#include "hub/audio/drivers/pdm_blocks.h"
#include "hub/audio/drivers/used_blocks.h"

class PDMStream {
 public:
  using Channels = std::array<DecimatorChannel, 5>;

  // Selects the clock's `source`, which is the crystal or an oscillator. With the crystal, `frequencies` only contains
  // the frequency of the microphone's clock. With an oscillator, the frequency of the reference clock precedes it. This
  // function can be called while the clock runs.
  IoStatus configClk(ClockBlockId source, std::span<const u32> frequencies);
  IoStatus enableClk(bool on);
  // `channels` has a bit for each channel. The filter must stay valid; it applies until the data is disabled.
  IoStatus configData(u32 channels, const DecimatorFilter& filter, const Channels& settings);
  IoStatus enableData(bool on);
  IoStatus getDecimatorRatio(u32& ratio) const { return pdm_decimator.getDecimatorRatio(ratio); }

 private:
  enum class State : u8 { off, configured, running };

  IoStatus start_clock();
  IoStatus stop_clock();

  RequiredClocks<2> reference_{{{{ClockBlockId::reference0}, {ClockBlockId::ref0}}}};
  RequiredClocks<5> clock_{{{{ClockBlockId::reference0},
                             {ClockBlockId::ref0},
                             {ClockBlockId::pre0},
                             {ClockBlockId::dvn0},
                             {ClockBlockId::in0}}}};
  RequiredClocks<5> data_clocks_{{{{ClockBlockId::low_power_decimator},
                                   {ClockBlockId::appd, {ClockBlockId::in0}},
                                   {ClockBlockId::lpdc, {ClockBlockId::dvn0}},
                                   {ClockBlockId::pclk},
                                   {ClockBlockId::sns2, {ClockBlockId::plla, 48'000'000}}}}};
  State clock_state_ = State::off, data_state_ = State::off;
};

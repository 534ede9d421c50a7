// A microphone's way into the chip: its pins and its clock, and the blocks that make samples of its bits. Each step needs the
// one before:
//
//   stream.configClk(Block::xi0, {{960'000}});
//   stream.enableClk(true);
//   stream.configData(1, filter, channels);
//   stream.enableData(true);
//
// What fails on the way up leaves nothing on. On the way down the rest goes off all the same, and each further call tries again
// what did not.
#pragma once
#include "hub/audio/drivers/pdm_blocks.h"
#include "hub/audio/drivers/used_blocks.h"

class PDMStream {
 public:
  using Channels = std::array<DecimatorChannel, 5>;

  // The source is the crystal, or an oscillator whose reference comes first among the frequencies. Also while the clock runs.
  IoStatus configClk(Block source, std::span<const u32> frequencies);
  IoStatus enableClk(bool on);
  // A bit for each channel. The filter has to stay. It counts until the data ends.
  IoStatus configData(u32 channels, const DecimatorFilter& filter, const Channels& settings);
  IoStatus enableData(bool on);
  IoStatus getDecimatorRatio(u32& ratio) const { return pdm_decimator.getDecimatorRatio(ratio); }

 private:
  IoStatus start_clock();
  IoStatus stop_clock();

  UsedBlocks<2> reference_{{{{Block::reference0}, {Block::ref0}}}};
  UsedBlocks<5> clock_{{{{Block::reference0}, {Block::ref0}, {Block::pre0}, {Block::dvn0}, {Block::in0}}}};
  UsedBlocks<5> data_clocks_{{{{Block::low_power_decimator},
                               {Block::appd, {Block::in0}},
                               {Block::lpdc, {Block::dvn0}},
                               {Block::pclk},
                               {Block::sns2, {Block::plla, 48'000'000}}}}};
  bool has_clock_ = false, clock_runs_ = false, has_data_ = false, data_runs_ = false;
};

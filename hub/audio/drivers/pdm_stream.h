// A microphone's way into the chip: its clock, the interface that takes its bits, and the decimator that makes samples of
// them, which go to a DMA shim.
#pragma once
#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/pdm_blocks.h"

namespace pdm_stream {
IoStatus configClk(Block source, u32 frequency);
IoStatus enableClk(bool on);
IoStatus configData(const DecimatorFilter& filter);
IoStatus enableData(bool on);
}  // namespace pdm_stream

// The FIFO of a port's serial unit, with the unit's number. Those of the audio processor follow.
#pragma once
#include "common/io_status.h"

namespace mca {
constexpr u32 kPortFifos = 4, kFifos = kPortFifos + 12;

struct FifoConfiguration {
  u8 sample_bytes, shift, threshold;
  bool flag;
};
bool isValidConfig(u32 fifo, bool transmits, const FifoConfiguration& configuration);
IoStatus configure(u32 fifo, bool transmits, const FifoConfiguration& configuration);
IoStatus reset(u32 fifo, bool transmits);
u32 getLevel(u32 fifo, bool transmits);
u32 getDepth(u32 fifo, bool transmits);
u32 read_fifo(u32 fifo);
void write_fifo(u32 fifo, u32 word);
}  // namespace mca

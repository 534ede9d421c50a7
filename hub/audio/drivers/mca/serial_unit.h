// Sends or receives samples, in step with the frames. A port's unit has a FIFO for them.
#pragma once
#include "common/io_status.h"
#include "hub/audio/drivers/mca/configuration.h"

namespace mca {
constexpr u32 kPortStep = 0x4000;  // between the registers of two ports

bool isValidConfig(const SerialUnit& unit);  // logs what is wrong

// Busy: somebody else uses it.
IoStatus enable(const Stream& stream, const SerialUnit& unit, bool on);
IoStatus reset_unit(u32 index, bool transmits);  // which has power
}  // namespace mca

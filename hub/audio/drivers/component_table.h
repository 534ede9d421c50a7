// The clocks, power domains, FIFOs, serial units and connects of the audio hardware as components: rows over what switches
// them anyway. One that is on is a user of its block, beside others.
//
// Its configuration is what the functions of its kind take: ClockChoice, mca::FifoConfiguration, krov::Connect or
// SerialUnitChoice. Serial units and connects are only set up when they go on.
#pragma once
#include "common/io_status.h"
#include "hub/audio/drivers/mca/configuration.h"

struct SerialUnitChoice {
  const mca::Stream* stream;  // whose frames it follows
  const mca::SerialUnit* unit;
};

IoStatus start_components();

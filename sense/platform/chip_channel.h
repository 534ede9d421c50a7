// Settings of a sequencer's channel for a chip.
#pragma once
#include "kernel/drivers/scm/records.h"

struct ChipChannel {
  u32 parameter = 0;
  u32 line = 1;                          // line with which the chip signals data
  u32 first_time = 50, second_time = 0;  // in microseconds; `first_time` is the delay after the line's signal
  u32 frequency = 8'000'000;             // in Hz

  constexpr scm_channel_config configuration() const {
    scm_channel_config config{.parameter = parameter, .serial = {}};
    config.trigger[0] = {.line = line, .first_time = first_time, .second_time = second_time};
    scm_serial_defaults(&config.serial);
    config.serial.frequency = frequency;
    return config;
  }
};

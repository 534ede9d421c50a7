// The power controller beside the GPU, which the coprocessor's sleep resets.
#pragma once

void begin_power_control();  // it answers the firmware
void set_power_option();     // if the host has one

void kpqHALApplyCoprocessorOption();  // the same for the coprocessor's control block

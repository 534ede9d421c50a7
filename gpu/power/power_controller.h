// The GPU's power controller. The controller loses its settings while the coprocessor sleeps.
#pragma once

void begin_power_control();  // makes the power controller answer the firmware's requests
void set_power_option();     // sets the option register, if the host's configuration contains a value for it

void kpqHALApplyCoprocessorOption();  // sets the host's option in the coprocessor's control block

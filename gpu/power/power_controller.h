// The GPU's power controller. The controller loses its settings while the coprocessor sleeps.
#pragma once

void begin_power_control();  // makes the power controller answer the firmware's requests
// Sets the power controller's option register, if the host's configuration contains a value for it.
void apply_power_controller_option();

// Sets an option bit in the coprocessor's control block, if the host's configuration requests it.
void kpqHALApplyCoprocessorOption();

#pragma once

void configure_core();  // called once; sets up the monitor's own registers and the firmware's memory
void reset_core();      // sets the state in which a loader starts firmware

#pragma once

void configure_core();  // once: what the monitor keeps for itself, and the firmware's memory
void reset_core();      // the state in which a loader starts a firmware

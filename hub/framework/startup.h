// Steps from main() to the running framework.
#pragma once
#include "common/types.h"

void HMX_platform_start();  // initializes devices, routes and power, then starts the threads
// Turns the calling context into a thread, which is removed when the main run loop has started.
void HMX_start_threads();
void HMX_framework_init();   // runs on the main run loop
void HMX_board_late_init();  // starts the buses that the firmware drives without a sequencer
void HMX_init();             // starts services and endpoints

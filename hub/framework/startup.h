// Steps from main() to the running framework.
#pragma once
#include "common/types.h"

void HMX_platform_start();   // devices, routes and power; then starts the threads
void HMX_start_threads();    // the calling context becomes a thread that only waits for the end of the image
void HMX_framework_init();   // runs on the main run loop
void HMX_board_late_init();  // starts the buses that the firmware drives without a sequencer
void HMX_init();             // starts services and endpoints

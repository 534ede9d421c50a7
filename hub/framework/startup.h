// The road from the kernel's call of main() to the running framework.
#pragma once
#include "common/types.h"

void HMX_platform_start();   // devices, routes and power, then the threads
void HMX_start_threads();    // the calling start-up context becomes one that only waits for its end
void HMX_framework_init();   // on the main run loop
void HMX_board_late_init();  // the buses of this board that firmware drives itself
void HMX_init();             // the services and their endpoints

// The road from the kernel's call of main() to the running framework.
#pragma once
#include "kernel/threads/workloop.h"

// On it the services are started, and every step of the framework runs.
extern KSQ_workloop HMX_main_runloop;

void HMX_platform_start();  // devices, routes and power, then the threads
void HMX_start_threads();   // the calling start-up context becomes one that only waits for its end
void HMX_framework_init();  // on the main run loop
void HMX_init();

// The thread that processes the sensor's frames.
#pragma once
#include "common/types.h"

bool merva_thread_start();
extern u32 merva_watchdog;

// Repeats the report of the latest orientation after this time.
void merva_repeat_report_after(u32 milliseconds);
void merva_cancel_report_repetition();

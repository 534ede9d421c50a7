// The thread that makes something of the sensor's frames.
#pragma once
#include "common/types.h"

bool merva_thread_start();
extern u32 merva_watchdog;

// The last orientation is reported once more after this time.
void merva_remind_after(u32 milliseconds);
void merva_cancel_reminder();

// The report that the host uses for scrolling: the steps since the previous report, in sync with the display's frames.
#pragma once
#include "common/types.h"

void merva_summary_add(s16 steps);
void merva_summary_restart_numbering();  // restarts the reports' sequence numbers at 0
void merva_summary_reset();

// Starts or stops the trigger of the reports: a timer or the display's frames.
void merva_summary_enable_pacing(bool on);
void merva_summary_start();  // called once, when the crown's device is started

// Called after each frame; sends the report when it is due.
void merva_summary_tick();

// The report that the host turns its lists by: the steps since the last one, in the pace of the display's frames.
#pragma once
#include "common/types.h"

void merva_summary_add(s16 steps);
void merva_summary_restart();  // its numbers
void merva_summary_reset();

void merva_summary_pace(bool on);  // by a timer or the display, as the host has chosen
void merva_summary_start();        // once

// After each frame; the report goes out when it is due.
void merva_summary_tick();

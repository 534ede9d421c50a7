// An optical frame as the host gets it: its sections one after the other, without the records that they lack.
#pragma once
#include "sense/optical/frame.h"

void optical_hal_report_send(u32 wake, const OpticalFrame* frame);

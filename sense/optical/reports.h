// What the optical device sends the host besides frames, and how.
#pragma once
#include "common/types.h"

void optical_iface_send(const void* report, u32 length);
void optical_iface_send_wake(const void* report, u32 length);
void optical_report_send(const void* report, u32 length);  // as its number says

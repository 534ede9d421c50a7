// The interface between the two parts of the link to the touch controller, fifo.cpp and control.cpp.
#pragma once
#include "sense/touch/device/zembla.h"

bool start_fifo(const ZemblaHooks& hooks);
bool enable_notifications(bool on);

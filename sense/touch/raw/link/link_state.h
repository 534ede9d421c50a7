// Between the two halves of the link.
#pragma once
#include "sense/touch/device/zembla.h"

bool start_fifo(const ZemblaHooks& hooks);
bool enable_notices(bool on);

// Stops the image before there is anything that could tell the host why: it finds the reason in memory, at the address
// that the last scratch register holds.
#pragma once
#include "common/types.h"

[[noreturn]] void zqm_early_panic(u32 code, const char* text);

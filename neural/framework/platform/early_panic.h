// Stops the image before it can communicate with the host. The last scratch register then contains the address of
// `text`, which gives the reason.
#pragma once
#include "common/types.h"

[[noreturn]] void zqm_early_panic(u32 code, const char* text);

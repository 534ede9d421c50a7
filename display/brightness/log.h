// What the brightness services tell in the log; the boot argument "ltq_pyx_log_level" says how much. Errors are told at
// any level.
#pragma once
#include "kit/log.h"

enum LtqDetail : u32 { kLtqEvents = 1, kLtqCalls = 3 };

constexpr int thousandths(float value) { return static_cast<int>(value * 1000); }  // as fractions are shown
[[gnu::format(printf, 2, 3)]] void ltq_log(LtqDetail detail, const char* format, ...);

// Log messages of the brightness services. The boot argument "ltq_pyx_log_level" selects the level. Errors are always
// logged.
#pragma once
#include "kit/log.h"

enum LtqLogLevel : u32 { kLtqEvents = 1, kLtqCalls = 3 };

constexpr int thousandths(float value) { return static_cast<int>(value * 1000); }  // used to print fractions
[[gnu::format(printf, 2, 3)]] void ltq_log(LtqLogLevel detail, const char* format, ...);

// Logs why an object of the host is refused:
//
//   if (!holds) return REFUSED("TD[%d] is wrong", i);
#pragma once
#include "neural/framework/objects/logger.h"

#define LOG_REFUSAL(...) ZQM_LOG("ERR: ", __VA_ARGS__)  // for functions that do not return bool
#define REFUSED(...) (LOG_REFUSAL(__VA_ARGS__), false)
#define VERIFICATION_PREFIX "\033[31m[VERIFICATION]\033[39m "
#define LOG_AND_REFUSE(...) REFUSED(VERIFICATION_PREFIX __VA_ARGS__)

// Converts sizes and addresses for formats with %lld.
constexpr long long as_long_long(u64 value) { return static_cast<long long>(value); }

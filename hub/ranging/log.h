// Log macros for ranging. Each line begins with a time of the same clock as the reports. The lines are written to the
// log that hub/framework/logging/packed_log.h describes.
#pragma once
#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"
#include "hub/framework/time.h"

// Converts a value to the type that %llu and %llx require.
constexpr unsigned long long to_long_long(u64 value) { return value; }

#define RHUNE_LOG_LINE(tag, format, ...)                                 \
  __extension__({                                                        \
    HMX_os_log(7, "#bevrhune %s (%llu) " format, tag,                    \
               to_long_long(HMX_get_time()) __VA_OPT__(, ) __VA_ARGS__); \
  })
#define RHUNE_ERROR(...) RHUNE_LOG_LINE("[ERR]", __VA_ARGS__)
#define RHUNE_WARNING(...) RHUNE_LOG_LINE("[WRN]", __VA_ARGS__)
#define RHUNE_LOG(...) RHUNE_LOG_LINE("[]", __VA_ARGS__)
#define RHUNE_DEBUG(...) RHUNE_LOG_LINE("[DBG]", __VA_ARGS__)

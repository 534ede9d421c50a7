// The log of the services. Its records are sent to the host without their texts, which only the host has. Records can
// be written from any context and cost little. They wait until the host is awake or many have been collected. For
// complete text lines in the system log, use hub/framework/log.h.
//
//   HMX_os_log(kLogError, "%s: queue is full (%d)", name, id);
#pragma once
#include "hub/framework/logging/packed_record.h"

// Writes a record to the log. `format` is a printf format; strings are copied. Cannot be used in inline functions and
// templates.
#define HMX_os_log(level, format, ...)                                                               \
  do {                                                                                               \
    [[gnu::section(".log_strings")]] static constexpr char _text[] = format;                         \
    if (false) _hmx_check_format(format __VA_OPT__(, ) __VA_ARGS__);                                 \
    ignore(_ksq_os_log_write(HMX_log_coalescer(), level, _text, LogArguments(__VA_ARGS__).bytes())); \
  } while (false)
[[gnu::format(printf, 1, 2)]] inline void _hmx_check_format(const char*, ...) {}

LogCoalescer* HMX_log_coalescer();  // null until the log has started

void BEV_oslog_init();  // starts the log; waits for the host, which provides the memory

// Lowest log levels that are written while the host is awake and while it is asleep.
struct LogLevels {
  u8 awake = 3, asleep = 4;
};
LogLevels HMX_log_levels();
void HMX_set_log_levels(LogLevels levels);

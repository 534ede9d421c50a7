// Log lines of the services, and functions that stop the image after a fatal error.
#pragma once
#include "common/io_status.h"
#include "kernel/host/syslog.h"

constexpr u32 kLogError = 5, kLogDebug = 7;

// Writes a line to the system log while the host is awake. It never waits; if there is no space, the line is dropped.
#define HMX_log(level, ...) HMX_log_line(level, __FILE__, __LINE__, __VA_ARGS__)
[[gnu::format(printf, 4, 5)]] void HMX_log_line(u32 level, const char* file, u32 line, const char* format,
                                                ...);

// Logs a failure and returns its status: return HMX_failure(IoStatus::bad_argument);
IoStatus HMX_failure(IoStatus status, const char* file = __builtin_FILE(), u32 line = __builtin_LINE());

// Logs that a service has refused a request. The service that has sent the request may ignore the status.
IoStatus HMX_log_rejected_request(const char* service, const char* what, u32 number, IoStatus status);

[[noreturn]] void HMX_assert_fail(u64 value, const char* file = __builtin_FILE(),
                                  u32 line = __builtin_LINE());
[[noreturn]] void HMX_assert_fail_str(const char* text, const char* file = __builtin_FILE(),
                                      u32 line = __builtin_LINE());

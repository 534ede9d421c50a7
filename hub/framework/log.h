// What the services say when something goes wrong, and how they stop the image when it must not go on.
#pragma once
#include "common/io_status.h"
#include "kernel/host/syslog.h"

constexpr u32 kLogError = 5, kLogDebug = 7;

// A line for the host, if it is awake. It waits for nobody: what finds no room is left out.
#define HMX_log(level, ...) HMX_log_line(level, __FILE__, __LINE__, __VA_ARGS__)
[[gnu::format(printf, 4, 5)]] void HMX_log_line(u32 level, const char* file, u32 line, const char* format,
                                                ...);

// Notes a failure and returns it: return HMX_failure(IoStatus::bad_argument);
IoStatus HMX_failure(IoStatus status, const char* file = __builtin_FILE(), u32 line = __builtin_LINE());

// The same for what a service does not take from another one, which may not have asked what became of it.
IoStatus HMX_refusal(const char* service, const char* what, u32 number, IoStatus status);

[[noreturn]] void HMX_assert_fail(u64 value, const char* file = __builtin_FILE(),
                                  u32 line = __builtin_LINE());
[[noreturn]] void HMX_assert_fail_str(const char* text, const char* file = __builtin_FILE(),
                                      u32 line = __builtin_LINE());

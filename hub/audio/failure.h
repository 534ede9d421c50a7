// Logs failures of the audio nodes and their drivers. The functions return the status that is passed to them, and log
// nothing if it is ok:
// return log_driver_failure(FailureKind::call, "mStream.enable(true)", stream.enable(true));
#pragma once
#include "common/io_status.h"
#include "kernel/status.h"

// Severity of the failures that the audio service and its drivers write to the system log. Lower numbers are more
// severe; other services use kLogError.
constexpr u32 kLogAudioError = 1;

enum class FailureKind : u8 {
  call,       // a call that has returned an error
  condition,  // a condition that is not met
  pointer,    // a null pointer
};

IoStatus log_node_failure(FailureKind kind, const char* text, IoStatus status,
                          const char* function = __builtin_FUNCTION(), int line = __builtin_LINE(),
                          const char* file = __builtin_FILE());
// Logs a failure without a description.
IoStatus log_node_failure(IoStatus status, const char* function = __builtin_FUNCTION(),
                          int line = __builtin_LINE(), const char* file = __builtin_FILE());
IoStatus log_driver_failure(FailureKind kind, const char* text, IoStatus status,
                            const char* function = __builtin_FUNCTION(), int line = __builtin_LINE(),
                            const char* file = __builtin_FILE());
IoStatus log_driver_failure(IoStatus status, const char* function = __builtin_FUNCTION(),
                            int line = __builtin_LINE(), const char* file = __builtin_FILE());
// Logs a failed call to the kernel with the kernel's status. Returns `failure`.
IoStatus log_kernel_failure(const char* call, KSQ_status status, IoStatus failure,
                            const char* function = __builtin_FUNCTION(), int line = __builtin_LINE(),
                            const char* file = __builtin_FILE());

// Combines the results of operations that continue after a failure.
constexpr IoStatus first_failure(IoStatus earlier, IoStatus later) {
  return earlier == IoStatus::ok ? later : earlier;
}

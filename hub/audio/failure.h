// How the audio nodes and their drivers say in the log what has failed. All pass the status on, and say nothing of a success:
// return driver_failure(Failed::call, "mStream.enable(true)", stream.enable(true));
#pragma once
#include "common/io_status.h"
#include "kernel/status.h"

enum class Failed : u8 {
  call,       // that has answered a failure
  condition,  // that does not hold
  pointer,    // to something that is missing
};

IoStatus node_failure(Failed what, const char* text, IoStatus status,
                      const char* function = __builtin_FUNCTION(), int line = __builtin_LINE(),
                      const char* file = __builtin_FILE());
// Of what has no better name than its status.
IoStatus node_failure(IoStatus status, const char* function = __builtin_FUNCTION(),
                      int line = __builtin_LINE(), const char* file = __builtin_FILE());
IoStatus driver_failure(Failed what, const char* text, IoStatus status,
                        const char* function = __builtin_FUNCTION(), int line = __builtin_LINE(),
                        const char* file = __builtin_FILE());
IoStatus driver_failure(IoStatus status, const char* function = __builtin_FUNCTION(),
                        int line = __builtin_LINE(), const char* file = __builtin_FILE());
// Of a call into the kernel, whose own status the log has; whoever called the driver hears `failure`.
IoStatus kernel_failure(const char* call, KSQ_status status, IoStatus failure,
                        const char* function = __builtin_FUNCTION(), int line = __builtin_LINE(),
                        const char* file = __builtin_FILE());

// For a way down, which goes on past what fails.
constexpr IoStatus first_failure(IoStatus earlier, IoStatus later) {
  return earlier == IoStatus::ok ? later : earlier;
}

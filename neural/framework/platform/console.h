// The C library's console. Its output is discarded until devices are added. The framework's log does not use this
// console: neural/framework/host/host_logger.h sends the log to the host.
#pragma once
#include <cstdarg>

#include "kernel/devices/device.h"
#include "kernel/threads/semaphore.h"

struct KSQ_console {
  KSQ_dev_handle* input = nullptr;
  KSQ_dev_handle** outputs = nullptr;
  u32 output_count = 0;
  bool has_callback = false;  // the input device calls back when there is input
  _ksq_semaphore arrived{};
};
extern KSQ_console KSQ_console_default;

KSQ_status KSQ_console_set_input_device(KSQ_console* console, KSQ_dev_handle* device);
KSQ_status KSQ_console_add_output_device(KSQ_console* console, KSQ_dev_handle* device);

extern "C" int putchar(int character);  // returns -1 if a device has failed

// Works like vprintf. Texts of different threads are not mixed.
int print_to_console(const char* format, std::va_list arguments);

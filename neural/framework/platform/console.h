// Where the C library's characters go, and where some come from. Nobody sees them until devices are added; the host gets
// the framework's texts in another way (neural/framework/host/host_logger.h).
#pragma once
#include <cstdarg>

#include "kernel/devices/device.h"
#include "kernel/threads/semaphore.h"

struct KSQ_console {
  KSQ_dev_handle* input = nullptr;
  KSQ_dev_handle** outputs = nullptr;
  u32 output_count = 0;
  bool has_callback = false;  // the input device tells when there is something
  _ksq_semaphore arrived{};
};
extern KSQ_console KSQ_console_default;

KSQ_status KSQ_console_set_input_device(KSQ_console* console, KSQ_dev_handle* device);
KSQ_status KSQ_console_add_output_device(KSQ_console* console, KSQ_dev_handle* device);

extern "C" int putchar(int character);  // -1: some device has not taken it

// As vprintf. Texts of several threads do not mix.
int print_to_console(const char* format, std::va_list arguments);

/*
 * Connects the C library's text output, and the arrival of input, to kernel devices. putchar()
 * sends one character to each output device in turn, and print_to_console() formats a whole text
 * under a lock and passes it on through putchar(); both use KSQ_console_default. For input, a
 * device that supports callbacks runs handle_input(), which signals the console's semaphore
 * `arrived`. Otherwise `has_callback` stays false.
 */
#include "neural/framework/platform/console.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/scheduler/lock.h"

constinit KSQ_console KSQ_console_default;

namespace {
// Selectors of the input device's control operation. kCallback and kEarlyCallback set a callback with its argument.
enum InputSelector : u32 {
  kCallback = 21,
  kReceiveThreshold = 33,
  kEarlyCallback = 34,  // called before a buffer is full
  kReceiveTimeOut = 37,
  kEnableReceiving = 43,
};

// Receiving is turned off before the signal; this function doesn't turn it on again. The device
// can call back before KSQ_console_set_input_device() has stored it, so `input` may still be null,
// and then only the signal is given.
void handle_input(void* argument) {
  auto& console = *static_cast<KSQ_console*>(argument);
  if (console.input) ignore(_ksq_dev_control(console.input, kEnableReceiving, 0));
  ignore(KSQ_semaphore_signal(&console.arrived));
}

// Returns false if the device does not support callbacks and must be polled.
bool register_console_callback(KSQ_dev_handle* device, KSQ_console* console) {
  const auto register_handler = [=](InputSelector selector) {
    return _ksq_dev_control(device, selector, reinterpret_cast<u64>(handle_input), console) == KSQ_ST_OK;
  };
  if (!register_handler(kCallback)) return false;
  constexpr u32 kBytes = 4;
  const bool is_early = register_handler(kEarlyCallback);
  if (is_early) ignore(_ksq_dev_control(device, kReceiveThreshold, kBytes));
  // The flag is passed as a number: 1 if the early callback was accepted, otherwise 0.
  ignore(_ksq_dev_control(device, kReceiveTimeOut, is_early));
  return true;
}

// A successful transfer of size 0 means that the device took nothing, so the same character is
// offered again, without a pause or a limit. Only a failed transfer gives up.
bool write(KSQ_dev_handle* device, char character) {
  for (;;) {
    u64 size = 1;
    if (KSQ_dev_transfer(device, KSQ_XFER_MEM_TO_DEV, &character, &size) != KSQ_ST_OK) return false;
    if (size) return true;
  }
}
}  // namespace

KSQ_status KSQ_console_set_input_device(KSQ_console* console, KSQ_dev_handle* device) {
  console->has_callback = register_console_callback(device, console);
  if (console->has_callback) ignore(_ksq_dev_control(device, kEnableReceiving, 1));
  console->input = device;
  return KSQ_ST_OK;
}

KSQ_status KSQ_console_add_output_device(KSQ_console* console, KSQ_dev_handle* device) {
  // The result is kept apart from `outputs`, because the old array remains valid and in use if
  // realloc() fails.
  void* const grown = std::realloc(console->outputs, (console->output_count + 1) * sizeof device);
  if (!grown) return KSQ_ST_NO_MEMORY;
  console->outputs = static_cast<KSQ_dev_handle**>(grown);
  console->outputs[console->output_count++] = device;
  return KSQ_ST_OK;
}

extern "C" int putchar(int character) {
  const KSQ_console& console = KSQ_console_default;
  bool is_written = true;
  for (u32 i = 0; i < console.output_count; ++i)
    is_written &= write(console.outputs[i], static_cast<char>(character));
  // The cast to u8 keeps characters from 0x80 upwards positive: '\xE9' gives 233, and 0xFF can't
  // be confused with the -1 for a failure.
  return is_written ? static_cast<u8>(character) : -1;
}

int print_to_console(const char* format, std::va_list arguments) {
  // Without devices only the length is calculated, and neither the lock nor the buffer is needed.
  if (!KSQ_console_default.output_count) return std::vsnprintf(nullptr, 0, format, arguments);
  static _ksq_lock printing;
  static char text[512];
  const LockGuard guard(printing);
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  // A negative length, which is a formatting error, writes nothing. A text of 600 characters is
  // cut to the 511 that fit before the terminating zero, but 600 is still returned, as vprintf
  // would.
  std::for_each_n(text, std::min<std::size_t>(static_cast<std::size_t>(std::max(length, 0)), sizeof text - 1),
                  [](char character) { putchar(character); });
  return length;
}

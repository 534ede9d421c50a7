#include "hub/audio/drivers/windows.h"

#include "hub/audio/drivers/register_log.h"
#include "hub/audio/failure.h"
#include "kernel/devices/device.h"

// Returns whether accesses to the window are written to the register log. Only the windows that all sounds depend on
// are logged, because the audio processor's many accesses would fill the log.
static bool is_access_logged(AudioRegisterWindow window) {
  using enum AudioRegisterWindow;
  return window == power_manager || window == serial_audio || window == serial_fifos;
}

IoStatus map_audio_register_windows() {
  start_register_log();
  for (RegisterWindow& window : audio_register_windows)
    if (KSQ_dev_map_registers(&window) != KSQ_ST_OK) return IoStatus::device_error;
  return IoStatus::ok;
}

u32 read_word(AudioRegisterWindow window, u32 offset) {
  return read_register32(window_of(window).base + offset);
}

void write_word(AudioRegisterWindow window, u32 offset, u32 word) {
  const u64 address = window_of(window).base + offset;
  write_register32(address, word);
  if (is_access_logged(window)) logDataTranfer(address, word);
}

IoStatus wait_for_bits(AudioRegisterWindow window, u32 offset, u32 mask, u32 bits, const char* function,
                       int line) {
  constexpr int kMaxReads = 100;
  const u64 address = window_of(window).base + offset;
  bool holds = false;
  u32 word = 0;
  for (int i = 0; i < kMaxReads && !holds; ++i) {
    word = read_register32(address);
    holds = (word & mask) == bits;
  }
  if (is_access_logged(window)) logPollForValue(address, mask, bits, word);
  return log_driver_failure(FailureKind::call, "pollForValue", holds ? IoStatus::ok : IoStatus::timed_out,
                            function, line);
}

#include "hub/audio/drivers/windows.h"

#include "kernel/devices/device.h"

IoStatus map_audio_windows() {
  for (RegisterWindow& window : audio_windows)
    if (KSQ_dev_map_registers(&window) != KSQ_ST_OK) return IoStatus::device_error;
  return IoStatus::ok;
}

u32 read_word(AudioWindow window, u32 offset) { return read_register32(window_of(window).base + offset); }

void change_bits(AudioWindow window, u32 offset, u32 mask, u32 bits) {
  const u64 address = window_of(window).base + offset;
  write_register32(address, (read_register32(address) & ~mask) | bits);
}

IoStatus wait_for_bits(AudioWindow window, u32 offset, u32 mask, u32 bits) {
  constexpr int kMostReads = 100;
  const u64 address = window_of(window).base + offset;
  for (int i = 0; i < kMostReads; ++i)
    if ((read_register32(address) & mask) == bits) return IoStatus::ok;
  return IoStatus::timed_out;
}

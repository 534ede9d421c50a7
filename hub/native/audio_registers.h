// Simulated registers of the audio blocks for unit tests. Changes take effect at once: power domains reach the
// requested state, and bits that mark a change in progress are cleared when the driver waits for them.
#pragma once
#include <map>

#include "hub/audio/drivers/windows.h"
#include "hub/framework/log.h"
#include "kernel/power/power.h"
#include "kernel/threads/thread.h"

inline std::map<std::pair<AudioRegisterWindow, u32>, u32> registers;
inline u32 stuck = 0;  // offset of a register whose changes never complete

inline bool is_power_state_register(AudioRegisterWindow window, u32 offset) {
  return window == AudioRegisterWindow::power_manager && offset >= 0x8'0000;
}

void HMX_log_line(u32, const char*, u32, const char*, ...) {}
void _ksq_power_hold_update(bool) {}
void KSQ_scheduler_pause(s64) {}

u32 read_word(AudioRegisterWindow window, u32 offset) { return registers[{window, offset}]; }
void write_word(AudioRegisterWindow window, u32 offset, u32 word) {
  if (is_power_state_register(window, offset)) word = (word & ~0xF0u) | (word & 0xF) << 4;
  registers[{window, offset}] = word;
}
IoStatus wait_for_bits(AudioRegisterWindow window, u32 offset, u32 mask, u32 bits, const char*, int) {
  if (offset == stuck) return IoStatus::timed_out;
  if (!is_power_state_register(window, offset)) registers[{window, offset}] &= ~mask;
  return (registers[{window, offset}] & mask) == bits ? IoStatus::ok : IoStatus::timed_out;
}

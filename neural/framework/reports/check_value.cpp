#include "neural/framework/reports/check_value.h"

u32 CRC16Light(const u32* words, u64 length, u64& count, u32 step) {
  const u64 available = length / sizeof *words;
  if (!available) count = 0;
  if (step && count > available / step) count = available / step;
  u32 sum = 0;
  for (u64 i = 0; i < count; ++i) sum ^= words[i * step];
  return (sum ^ sum >> 16) & 0xFFFF;
}

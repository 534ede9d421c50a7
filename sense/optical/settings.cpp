#include "sense/optical/settings.h"

#include <algorithm>
#include <iterator>
#include <utility>

OpticalSettings optical_settings;

u64 optical_report_time(u64 frame_time) {
  static u64 first_time;
  if (!optical_settings.report_clock.is_host_time) return frame_time;
  if (std::exchange(optical_settings.has_new_base, false)) first_time = frame_time;
  return frame_time - first_time + optical_settings.report_clock.base;
}

bool optical_is_frame_reported(u32 running, u32 enabled) {
  const u32 wanted = optical_settings.frame_reports;
  if (!wanted || wanted == kAllFrameReportsMask) return wanted;
  // For each bit of the setting, the modes and algorithms to which it applies.
  constexpr struct {
    u32 bits, modes, algorithms;
  } kRows[] = {{1 << 0, 0x80C0, ~0u},      {1 << 1, 1 << 1, 1 << 1},    {1 << 2, 1 << 1, 1 << 0},
               {1 << 3, 1 << 1, 1 << 2},   {1 << 4, 1 << 1, 1 << 6},    {1 << 5, 1 << 7, ~0u},
               {1 << 6, 1 << 6, ~0u},      {1 << 7, 1 << 10, 1 << 10},  {1 << 8, 1 << 10, 1 << 12},
               {1 << 9, 1 << 13, 1 << 16}, {1 << 10, 1 << 14, 1 << 16}, {1 << 11, 1 << 15, 1 << 19},
               {1 << 12, 1 << 1, 1 << 19}, {1 << 13, 1 << 12, 1 << 15}};
  return std::ranges::any_of(kRows, [&](const auto& row) {
    return wanted & row.bits && enabled & row.modes && (row.algorithms == ~0u || running & row.algorithms);
  });
}

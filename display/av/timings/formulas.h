// VESA's formulas for timings of any size and rate, evaluated at compile time: GTF for old monitors, and CVT with three
// kinds of blanking.
#pragma once
#include <algorithm>

#include "display/av/timings/standard_timings.h"

namespace timing_formulas {
constexpr double kMicrosecondsPerSecond = 1e6;
constexpr u32 floor(double value) { return static_cast<u32>(value); }
constexpr u32 round(double value) { return static_cast<u32>(value + 0.5); }
constexpr u32 round_down_to_step(double value, double step) { return floor(floor(value / step) * step); }
constexpr u16 to_u16(u32 value) { return static_cast<u16>(value); }

constexpr StandardTiming make_timing(u32 rate, double megahertz, u32 width, u32 blank, u32 back, u32 sync,
                                     u32 height, u32 front_lines, u32 sync_lines, u32 lines, u8 flags) {
  return {to_u16(rate),
          round(megahertz * 1000),
          {to_u16(width), to_u16(blank - back - sync), to_u16(sync), to_u16(width + blank)},
          {to_u16(height), to_u16(front_lines), to_u16(sync_lines), to_u16(lines)},
          flags};
}

// Returns the blank part of a line in percent. It is smaller for longer lines.
constexpr double blanking_percentage(double line) { return 30 - 300 * line / 1000; }

constexpr StandardTiming gtf(u32 width, u32 height, u32 rate) {
  constexpr u32 kSyncLines = 3;
  constexpr double kSyncAndBack = 550, kCells = 16;
  // Duration of a line in microseconds.
  const double estimate = (kMicrosecondsPerSecond / rate - kSyncAndBack) / (height + 1);
  const u32 lines = height + round(kSyncAndBack / estimate) + 1;
  const double line = kMicrosecondsPerSecond / rate / lines, share = blanking_percentage(line);
  const u32 blank = round(width * share / (100 - share) / kCells) * 16;
  const u32 sync = round(0.08 * (width + blank) / 8) * 8;
  return make_timing(rate, (width + blank) / line, width, blank, blank / 2, sync, height, 1, kSyncLines,
                     lines, StandardTiming::kPositiveVSync);
}

// Returns the number of sync lines, which depends on the aspect ratio.
constexpr u32 cvt_sync_lines(u32 width, u32 height) {
  constexpr struct {
    u32 width, height, lines;
  } kShapes[] = {{4, 3, 4}, {16, 9, 5}, {16, 10, 6}, {5, 4, 7}, {15, 9, 7}};
  for (const auto& shape : kShapes)
    if (height * shape.width / shape.height / 8 * 8 == width) return shape.lines;
  return 10;
}

constexpr StandardTiming cvt(u32 width, u32 height, u32 rate) {
  constexpr u32 kFront = 3, kMinBack = 6;
  constexpr double kSyncAndBack = 550, kMinShare = 20, kClockStep = 0.25;
  const u32 sync_lines = cvt_sync_lines(width, height);
  const double line = (kMicrosecondsPerSecond / rate - kSyncAndBack) / (height + kFront);
  const u32 sync_and_back = std::max(floor(kSyncAndBack / line) + 1, sync_lines + kMinBack);
  const double share = std::max(blanking_percentage(line), kMinShare);
  const u32 blank = round_down_to_step(width * share / (100 - share), 16);
  const u32 sync = round_down_to_step(0.08 * (width + blank), 8);
  const double clock = floor((width + blank) / line / kClockStep) * kClockStep;
  return make_timing(rate, clock, width, blank, blank / 2, sync, height, kFront, sync_lines,
                     height + kFront + sync_and_back, StandardTiming::kPositiveVSync);
}

constexpr u32 reduced_blank_lines(u32 height, u32 rate, u32 min) {  // returns the number of blank lines
  constexpr double kShortest = 460;
  return std::max(floor(kShortest / ((kMicrosecondsPerSecond / rate - kShortest) / height)) + 1, min);
}

constexpr StandardTiming cvt_reduced_blanking(u32 width, u32 height, u32 rate) {
  constexpr u32 kBlank = 160, kBack = 80, kSync = 32, kFront = 3, kMinBack = 6;
  constexpr double kClockStep = 0.25;
  const u32 sync_lines = cvt_sync_lines(width, height);
  const u32 lines = height + reduced_blank_lines(height, rate, kFront + sync_lines + kMinBack);
  const double clock =
      floor(double(rate) * lines * (width + kBlank) / kMicrosecondsPerSecond / kClockStep) * kClockStep;
  return make_timing(rate, clock, width, kBlank, kBack, kSync, height, kFront, sync_lines, lines,
                     StandardTiming::kPositiveHSync);
}

constexpr StandardTiming cvt_reduced_blanking_v2(u32 width, u32 height, u32 rate) {
  constexpr u32 kBlank = 80, kBack = 40, kSync = 32, kMinFront = 1, kSyncLines = 8, kBackLines = 6;
  const u32 blank_lines = reduced_blank_lines(height, rate, kMinFront + kSyncLines + kBackLines);
  const u32 lines = height + blank_lines;
  const double clock = floor(double(rate) * lines * (width + kBlank) / 1000) / 1000.0;
  return make_timing(rate, clock, width, kBlank, kBack, kSync, height, blank_lines - kSyncLines - kBackLines,
                     kSyncLines, lines, StandardTiming::kPositiveHSync);
}
}  // namespace timing_formulas

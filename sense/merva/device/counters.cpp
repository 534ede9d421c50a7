#include "sense/merva/device/counters.h"

#include <algorithm>

SaturatingCounter merva_counters[kMervaCounterCount];
MervaStatistics merva_statistics;
MervaDetectionCounts merva_detection_counts;

void merva_increment_counter(MervaCounter counter) {
  ++merva_counters[counter];
  switch (counter) {
    case kMervaDroppedFrames: return ++merva_statistics.dropped_frames;
    case kMervaFailedReports: return ++merva_statistics.failed_reports;
    case kMervaWatchdogExpiries: return ++merva_statistics.expiries;
    case kMervaSentDetents: return ++merva_statistics.sent_detents;
    case kMervaFailedDetents: return ++merva_statistics.failed_detents;
    default: return;
  }
}

void merva_counters_clear() {
  std::ranges::fill(merva_counters, SaturatingCounter{});
  std::ranges::fill(_qira_log, SaturatingCounter{});
  std::ranges::fill(merva_chip_statistics, SaturatingCounter{});
  merva_statistics = {};
}

#include "sense/merva/device/counters.h"

#include <algorithm>

SaturatingCounter merva_counters[kMervaCounterCount];
MervaStatistics merva_statistics;
MervaDetectionCounts merva_detection_counts;

void merva_increment_counter(MervaCounter counter) {
  ++merva_counters[counter];
  switch (counter) {
    case kMervaDroppedFrames: ++merva_statistics.dropped_frames; return;
    case kMervaFailedReports: ++merva_statistics.failed_reports; return;
    case kMervaWatchdogExpiries: ++merva_statistics.expiries; return;
    case kMervaSentDetents: ++merva_statistics.sent_detents; return;
    case kMervaFailedDetents: ++merva_statistics.failed_detents; return;
    default: return;
  }
}

void merva_counters_clear() {
  std::ranges::fill(merva_counters, SaturatingCounter{});
  std::ranges::fill(_qira_log, SaturatingCounter{});
  std::ranges::fill(merva_chip_statistics, SaturatingCounter{});
  merva_statistics = {};
}

// Figures for the host's statistics.
#pragma once
#include "gpu/protocol/rings.h"

// A record of GpuStatisticRecord's size that begins with its kind. Lost if the host does not read.
void post_statistic(const GpuStatisticRecord& record);

template <typename Record>
void kpqStatsPost(const Record& record) {
  static_assert(sizeof record == sizeof(GpuStatisticRecord) && alignof(Record) == 1);
  post_statistic(reinterpret_cast<const GpuStatisticRecord&>(record));
}

// Figures for the host's statistics.
#pragma once
#include "gpu/protocol/rings.h"

// A record of GpuStatisticRecord's size that begins with its kind. False: the host does not read, so that it is lost.
bool post_statistic(const GpuStatisticRecord& record);

template <typename Record>
bool kpqStatsPost(const Record& record) {
  static_assert(sizeof record == sizeof(GpuStatisticRecord) && alignof(Record) == 1);
  return post_statistic(reinterpret_cast<const GpuStatisticRecord&>(record));
}

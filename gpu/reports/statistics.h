// Reports statistics about the GPU's energy and use to the host.
#pragma once
#include "gpu/protocol/rings.h"

// Adds a record to the ring. Returns false if the ring is full, in which case the record is lost.
bool post_statistic(const GpuStatisticRecord& record);

template <typename Record>
bool kpqStatsPost(const Record& record) {
  static_assert(sizeof record == sizeof(GpuStatisticRecord) && alignof(Record) == 1);
  return post_statistic(reinterpret_cast<const GpuStatisticRecord&>(record));
}

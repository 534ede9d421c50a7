#include "gpu/scheduling/parking.h"

#include <algorithm>

#include "gpu/reports/event_ring.h"
#include "gpu/scheduling/preemption.h"
#include "gpu/threads/events.h"
#include "gpu/work/data_master.h"
#include "gpu/work/state.h"

namespace {
constexpr GpuDataMaster kParkedDataMasters[] = {kPixel, kCompute};

void stop(u32 data_master) { kpqDataMasterStopAll(data_master, nullptr, kParked); }
}  // namespace

void set_parked(u32 data_master, bool is_parked) {
  DataMaster& master = *kpqDataMasters[data_master];
  report(GpuEvent::kDataMasterParked, master.record(), is_parked);
  master.is_parked = is_parked;
}

void kpqParkDataMasters() {
  set_parked(kVertex, true);
  if (vertex_work_needs_memory()) {
    kpqPostEvent(kpqBackground, kCheckAllDataMasters);
    return;
  }
  for (const u32 d : kParkedDataMasters) set_parked(d, true);
  for (const u32 d : kDataMasterOrder) stop(d);
}

void park_other_data_masters() {
  const bool are_needed = vertex_work_needs_memory();
  for (const u32 d : kParkedDataMasters) {
    if (kpqDataMasters[d]->is_parked != are_needed) continue;
    set_parked(d, !are_needed);
    if (are_needed)
      kpqRunWork();
    else
      stop(d);
  }
  // The partial render that would free memory may wait for other drawing. So while no pixel work runs, other vertex
  // work may begin, too. The GPU has to stay on in any case.
  const bool may_draw = are_needed && !kpqDataMasters[kPixel]->active;
  if (kpqDataMasters[kVertex]->is_parked != may_draw) return;
  set_parked(kVertex, !may_draw);
  if (may_draw) kpqRunWork();
}

bool are_all_data_masters_parked() {
  return std::ranges::all_of(kpqDataMasters, [](const DataMaster* master) {
    return master->is_parked && !master->active && !master->being_stopped;
  });
}

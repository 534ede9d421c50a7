#include "gpu/reports/host_ring.h"
#include "gpu/scheduling/gpu_time.h"
#include "gpu/streams/stream.h"
#include "gpu/streams/time_stamps.h"

Stream::Action record_work_times(Stream& stream) {
  const auto command = stream.command<GpuTimestampCommand>();
  DataMaster& master = stream.data_master;
  master.last_activity_time = now();
  if (stream.word().is_start) {
    stream.entry.started = master.last_activity_time;
    start_counting_gpu_time(master.number, stream.instance, command.usage_counter);
  } else {
    kpqAccountDataMaster(master.number, stream.instance, host_record(command.context));
    KPQHALCommandBufferTimestampEnd(command.identifier, master.number, stream.instance, command.range,
                                    command.stamps);
  }
  return stream.advance(sizeof command);
}

// Executes the PerfCounter command of command streams. At the start of GPU work, it starts the performance counters; at
// the end of the work, it samples them.
#include <algorithm>

#include "gpu/counters/firmware_sampler.h"
#include "gpu/counters/power_samples.h"
#include "gpu/counters/register_sampler.h"
#include "gpu/counters/registers.h"
#include "gpu/counters/session.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/log.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"

namespace {
bool has_started;
constexpr u32 kStartFlag = 1 << 4;  // a flag in the event argument that also contains the kind of the work

struct CounterCommand {
  u32 kind, instance, high, low;
  const void* work;
  u64 value() const { return u64{high} << 32 | low; }
};

// Passes the work's two limits for the number of counter samples to the GPU.
void set_max_sample_counts(const u32* work) {
  constexpr u32 kRegisters[] = {0x10278, 0x15600, 0x15600, 0x14048}, kMax = 0x3FFF;
  const u32 kind = *work;
  if (kind >= std::size(kRegisters)) {
    kpqLog("Invalid command type (%u)", kind);
    return;
  }
  const u32* const limits = work + kGpuWorkFieldOffsets[kind].counter_limits / sizeof(u32);
  const u32 first = std::min(limits[0], kMax), second = std::min(limits[1], kMax);
  write_register32(kpqGpu.base + kRegisters[kind], first | second << 16);
}

// Sets up the counters, once after each time the GPU was switched on.
void prepare_counters() {
  const u32 counters = kpqSharedTable->collections[0].selector_count, groups = kpqSharedTable->counter_groups;
  if (read<CounterSetupStatus>(kpqGpu).word) return;
  if (counters) {
    clear_triggers();
    set_up_triggers(counters, groups);
    if (groups & kPowerSamplesGroupBit) write(kpqGpu, WordRegister<0x10A80>{0x8000});
  }
  write(kpqGpu, CounterSetupStatus{1});
  if (groups & kPowerSamplesGroupBit) start_power_sampling();
}

void trigger_counter_collection(const CounterCommand& call) {
  constexpr u32 kTriggers[] = {0x108B8, 0x108B0, 0x108C0};
  prepare_counters();
  if (kpqSharedTable->sample_mode == GpuSetSampleModeCommand::kGpuUnitCountersOnly) {
    // In this mode, vertex instance 0 triggers all samples, regardless of the kind of the work.
    const auto selected = read<VertexInstanceSelect>(kpqGpu);
    write(kpqGpu, VertexInstanceSelect{0});
    write_register64(kpqGpu.base + kTriggers[0], call.value());
    write(kpqGpu, selected);
  } else if (call.kind < std::size(kTriggers)) {
    write_register64(kpqGpu.base + kTriggers[call.kind], call.value());
  }
}

void begin(const CounterCommand& call) {
  const GpuSharedTable& shared = *kpqSharedTable;
  if (shared.collections[0].is_active) trigger_counter_collection(call);
  if (shared.counter_groups & kSampleAtWorkBoundariesBit)
    kpqRegisterSampleTake(kWorkBegin, call.kind, call.instance, call.high, call.low, call.work);
  if (!(shared.counter_groups & GpuCounterSource::kSampledPeriodically)) return;
  has_started = true;
  report(GpuEvent::kCounterStarted, call.kind | kStartFlag, call.high, call.low,
         reinterpret_cast<u64>(call.work));
  if (!(shared.counter_flags & kSampleByFirmware)) return;
  kpqSamplerRunning = true;
  kpqPostEvent(kpqSampler, kTakeSample);
}

void end(const CounterCommand& call) {
  kpqRegisterSampleTake(kWorkEnd, call.kind, call.instance, call.high, call.low, call.work);
  report(GpuEvent::kCounterSampled, call.kind | (has_started ? kStartFlag : 0), call.high, call.low,
         reinterpret_cast<u64>(call.work));
}

void start_session_sampling(const CounterCommand& call) {
  const bool is_new = kpqCounterSession.is_begun;
  kpqCounterSession.is_begun = false;
  for_each_counter_source([&](u32 number, const GpuCounterSource& source) {
    if (is_new) kpqHALPerfCtrSourceSamplerEnableHW(number, source.first_buffer);
    if (kpqCounterSession.flags & GpuCounterSource::kSampledAtWorkBoundaries)
      kpqHALPerfCtrSourceSamplerKickStart(number, source.first_buffer, call.kind, call.instance, call.high,
                                          call.low, call.work);
  });
}

void finish_session_sampling(const CounterCommand& call) {
  if (!(kpqCounterSession.flags & GpuCounterSource::kSampledAtWorkBoundaries)) return;
  for_each_counter_source([&](u32 number, const GpuCounterSource& source) {
    if (number)
      trigger_sampler_at_work_end(source, call.kind, call.instance, call.value());
    else
      kpqPerfCtrSample(source.first_buffer, kWorkEnd, call.kind, call.instance, call.high, call.low,
                       call.work);
  });
}
}  // namespace

Stream::Action handle_performance_counters(Stream& stream) {
  const auto command = stream.command<GpuPerfCounterCommand>();
  const GpuStreamWord word = stream.word();
  const u32 kind = *stream.record(command.work);
  const u32 words =
      kind < std::size(kGpuWorkFieldOffsets) ? kGpuWorkFieldOffsets[kind].size / sizeof(u32) : 1;
  const u32* const work = stream.record(command.work, words);
  const CounterCommand call{word.source, stream.instance, command.arguments[0], command.arguments[1], work};
  if (word.is_start) set_max_sample_counts(work);
  if (kpqStateArea->sampling) {
    if (word.is_start)
      start_session_sampling(call);
    else
      finish_session_sampling(call);
  } else if (kpqSharedTable->counters_enabled) {
    if (word.is_start)
      begin(call);
    else
      end(call);
  }
  return stream.advance(sizeof command);
}

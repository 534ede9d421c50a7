#include "gpu/recovery/report.h"

#include "gpu/memory/init_data.h"
#include "gpu/reports/messages.h"
#include "gpu/reports/statistics.h"
#include "gpu/work/data_master.h"

namespace {
constexpr u32 kNone = GpuRecoveryReport::kNone;

struct FaultyWork {
  u32 channel = kNone, group = 0;
};

const Channel& channel_of(const Entry& entry) { return kpqChannels[entry.channel]; }

bool is_at_fault(const GpuRecoveryRecord& info, u32 data_master, u32 instance) {
  const u32 faulty_instance = info.has_instance ? info.instance : 0;
  return info.has_data_master && info.data_master == data_master && faulty_instance == instance;
}

FaultyWork find_faulty_work(const GpuRecoveryRecord& info) {
  for (const DataMaster* const master : kpqDataMasters)
    for (u32 i = 0; i < kGpuInstanceCounts[master->number]; ++i)
      if (const Entry* const entry = master->instances[i].entry;
          entry && is_at_fault(info, master->number, i))
        return {entry->completion().channel, channel_of(*entry).context->group};
  return {};
}

class InFlightWorkList {
 public:
  explicit InFlightWorkList(GpuInFlightWorkReport& report) : report_(report) {}

  void add(const Entry& entry, bool is_faulty, bool is_of_its_group) {
    if (count_ == std::size(report_.work)) return;
    const GpuCompletion completion = entry.completion();
    GpuInFlightFlags flags;
    flags.is_used = 1;
    flags.is_at_fault = is_faulty;
    flags.is_of_same_group = is_of_its_group;
    flags.channel = completion.channel;
    report_.work[count_] = {.flags = flags.word, .stamp = completion.stamp};
    ++count_;
  }

 private:
  GpuInFlightWorkReport& report_;
  u32 count_ = 0;
};

void list_in_flight_work(GpuInFlightWorkReport& report, const GpuRecoveryRecord& info,
                         const FaultyWork& faulty) {
  InFlightWorkList list(report);
  for (const u32 number : kpqChannelSets.to_resume& kpqChannelSets.data_master[kVertex]) {
    const Channel& channel = kpqChannels[number];
    for (u32 i = channel.retired; i != channel.dispatched; i = next_entry(i))
      if (channel.entries[i].state == Entry::kStopped) list.add(channel.entries[i], false, false);
  }
  for (const DataMaster* const master : kpqDataMasters)
    for (u32 i = 0; i < kGpuInstanceCounts[master->number]; ++i)
      if (const Entry* const entry = master->instances[i].entry)
        list.add(*entry, is_at_fault(info, master->number, i),
                 faulty.channel != kNone && channel_of(*entry).context->group == faulty.group);
}

// Returns the states of all data masters, with one byte for each.
u32 pack_data_master_states() {
  u32 word = 0;
  for (const DataMaster* const master : kpqDataMasters) {
    const bool waits = master->waiting != 0;
    const u32 state = master->is_ready | master->is_parked << 1 | waits << 2;
    word |= state << 8 * master->number;
  }
  return word;
}
}  // namespace

void report_recovery(const GpuRecoveryRecord& info) {
  constexpr u32 kNothingRuns = 3 << 1;
  const LockGuard lock(kpqWorkStateLock);
  const FaultyWork faulty = find_faulty_work(info);
  GpuInFlightWorkReport& report = kpqStateArea->in_flight;
  report = {.matches = info.matches,
            .group = faulty.group,
            .reason = info.reason,
            .scheduler = kNothingRuns,
            .data_masters = pack_data_master_states()};
  list_in_flight_work(report, info, faulty);
  kpqStatsPost(GpuStatisticRecord{.kind = kStatisticRecovery, .words = {0, 0, 0, faulty.group}});
  kpqPostMessage(GpuRecoveryReport{.token = kpqMapRequestBlock->token, .channel = faulty.channel});
}

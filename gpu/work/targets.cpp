#include "gpu/work/targets.h"

#include "common/memory_view.h"
#include "gpu/hardware/gpu.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/messages.h"
#include "kernel/memory/order.h"

namespace {
// A field that points to a target: GpuWorkTargetList::first or GpuWorkTarget::next. The `last_link` of a list and the
// `link` of a target contain the address of such a field.
using WorkTargetPointer = GpuPointer<GpuWorkTarget>;

constexpr u32 kMaxWorkTargets = 4096;  // per list; ends the loops if the host has linked a list to itself

u64 address_of(const void* record) { return reinterpret_cast<u64>(record); }
u64 next_pointer_address(const GpuWorkTarget* target) {
  return address_of(target) + offsetof(GpuWorkTarget, next);
}

GpuWorkTarget* work_target(const Entry& entry) {
  return host_record(entry.at<WorkTargetPointer>(entry.layout().target));
}

// Finds the link after which the target has to be inserted. Lists are ordered by sequence numbers.
WorkTargetPointer* find_insertion_point(GpuWorkTargetList* list, const GpuWorkTarget* target) {
  const u64 first = address_of(list) + offsetof(GpuWorkTargetList, first);
  u64 link = list->last_link ? list->last_link : first;
  for (u32 left = kMaxWorkTargets; left; --left) {
    WorkTargetPointer* const found = host_record(GpuPointer<WorkTargetPointer>{link});
    if (!found || link == first) return found;
    const GpuWorkTarget* const before =
        host_record(GpuPointer<GpuWorkTarget>{link - offsetof(GpuWorkTarget, next)});
    if (!before || static_cast<s32>(target->sequence - before->sequence) >= 1) return found;
    link = before->link;
  }
  return nullptr;
}

void insert_target(GpuWorkTargetList* list, WorkTargetPointer next, u64 link) {
  if (GpuWorkTarget* const target = host_record(next))
    target->link = link;
  else
    list->last_link = link;
}

void remove_target(GpuWorkTargetList* list, GpuWorkTarget* target) {
  const WorkTargetPointer next = target->next;
  if (WorkTargetPointer* const before = host_record(GpuPointer<WorkTargetPointer>{target->link}))
    *before = next;
  insert_target(list, next, target->link);
}

// Returns whether the host must be notified now. Otherwise the notification waits for further work.
bool must_notify_now(const GpuWorkTargetList& list, const GpuWorkTarget& target, u32 done) {
  if (list.release_all || !kpqConfiguration.collects_targets || target.commands == done || target.access)
    return true;
  for (const u32 uses : target.uses)
    if (uses >= target.limit) return true;
  return false;
}

// Makes the GPU write its cached data of the target to memory.
void flush(const GpuWorkTarget& target) {
  GpuFlush request;
  request.kind = 0x7000;
  request.target_sequence = target.sequence;
  request.translation_context = target.translation_context;
  flush_gpu(request);
}

ChannelMask notify(const GpuWorkTarget& target, u32 tag) {
  constexpr GpuEvent kNotified[] = {GpuEvent::kVertexCompletionNotified, GpuEvent::kPixelCompletionNotified,
                                    GpuEvent::kComputeCompletionNotified};
  ChannelMask notified;
  for (u32 d = 0; d < kDataMasterCount; ++d)
    for (u32 slot = 0; slot < 4; ++slot) {
      if (!(target.completions[d].used >> slot & 1)) continue;
      const GpuCompletion* const place =
          host_record(GpuPointer<GpuCompletion>{target.completions[d].slots[slot]});
      if (!place) continue;
      const GpuCompletion completion = copy_shared_record(*place);
      if (u32* const word = host_record(completion.target_word)) *word = completion.stamp;
      if (completion.channel < kGpuChannelCount) notified.add(completion.channel);
      report(kNotified[d], completion.stamp, completion.channel, completion.stamp_word.address, tag);
    }
  return notified;
}

// Notifies the host of the target's completed work. Returns the channels of this work.
ChannelMask notify_if_used(GpuWorkTarget* target, const GpuWorkTarget& copy, u32 tag) {
  if (!(copy.completions[kVertex].used | copy.completions[kPixel].used | copy.completions[kCompute].used))
    return {};
  flush(copy);
  for (u32 d = 0; d < kDataMasterCount; ++d) target->completions[d] = {};
  return notify(copy, tag);
}

ChannelMask release(GpuWorkTargetList* list, GpuWorkTarget* target, u32 done, u32 tag) {
  const GpuWorkTarget copy = copy_shared_record(*target);
  target->access = 0;
  for (u32 d = 0; d < kDataMasterCount; ++d) target->uses[d] = 0;
  if (copy.commands != done) return notify_if_used(target, copy, tag);
  report(GpuEvent::kWorkTargetReached, 0, address_of(target));
  report(GpuEvent::kWorkTargetReleased, address_of(list), address_of(target), tag);
  remove_target(list, target);
  const ChannelMask notified = notify_if_used(target, copy, tag);
  // The host may free the target and its commands as soon as it sees this.
  memory_barrier();
  target->is_listed = 0;
  return notified;
}
}  // namespace

void kpqTargetListInsert(u32 data_master, GpuWorkTargetList* list, GpuWorkTarget* target, u32 tag) {
  report(GpuEvent::kWorkTargetUsed, data_master, address_of(target), address_of(list), tag);
  if (target->is_listed) return;
  report(GpuEvent::kWorkTargetAddedToList, address_of(list), address_of(target));
  WorkTargetPointer* const before = find_insertion_point(list, target);
  if (!before) return;
  target->next = *before;
  target->link = address_of(before);
  *before = {address_of(target)};
  insert_target(list, target->next, next_pointer_address(target));
  target->is_listed = 1;
}

void kpqTargetListRelease(GpuWorkTargetList* list, u32 tag) {
  ChannelMask notified;
  WorkTargetPointer link = list->first;
  for (u32 left = kMaxWorkTargets; left; --left) {
    GpuWorkTarget* const target = host_record(link);
    if (!target) break;
    const u32* const word = host_record(target->stamp_word);
    const u32 done = word ? *word : target->commands;
    if (!must_notify_now(*list, *target, done)) break;
    link = target->next;
    notified = notified | release(list, target, done, tag);
  }
  if (notified.is_empty()) return;
  const u64 low = notified.word(0), high = notified.word(1);
  report(GpuEvent::kChannelsNotified, static_cast<u32>(low), low >> 32, static_cast<u32>(high), high >> 32);
  kpqPostMessage(GpuCompletionNotification{.channels = {low, high}});
}

void add_work_target_to_list(Channel& channel, const Entry& entry) {
  GpuWorkTargetList* const list = host_record(channel.context->targets);
  GpuWorkTarget* const target = work_target(entry);
  if (!list || !target) return;
  kpqTargetListInsert(channel.data_master, list, target, entry.completion().tag);
}

void record_completion_in_work_target(Channel& channel, const Entry& entry) {
  GpuWorkTarget* const target = work_target(entry);
  const GpuCompletion completion = entry.completion();
  if (!target || completion.target_slot >= 4) return;
  const u32 d = channel.data_master;
  report(GpuEvent::kWorkCompleted, d, address_of(target), completion.stamp, completion.tag);
  target->translation_context = entry.at<u32>(entry.layout().translation_context);
  target->completions[d].slots[completion.target_slot] =
      address_of(&entry.at<GpuCompletion>(entry.layout().completion));
  target->completions[d].used |= 1 << completion.target_slot;
  ++target->commands;
  ++target->uses[d];
  target->access |= completion.target_access;
}

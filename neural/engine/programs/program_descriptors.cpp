// The headers of a program's task descriptors, which select the events that the engine reports and mark the ends of the
// chains.
#include <algorithm>
#include <bit>

#include "neural/engine/hardware/request.h"
#include "neural/engine/hardware/task_descriptors.h"
#include "neural/engine/programs/checks/refusal.h"
#include "neural/engine/programs/program.h"
#include "neural/framework/reports/trace_buffer.h"

namespace {
// Masks for DescriptorHeader::log_events.
constexpr u32 kCommittedEventMask = EngineEvent::mask({EngineEvent::kCommitted}),
              kFinishedEventMask = EngineEvent::mask({EngineEvent::kFinished}),
              kAddressErrorEventMask = EngineEvent::mask({EngineEvent::kAddressError});
constexpr u32 kLastTaskEventMask = kCommittedEventMask | kFinishedEventMask | kAddressErrorEventMask;
// Masks for DescriptorHeader::debug_events: events about a network's progress in the engine, and three kinds that the
// network itself raises.
constexpr u32 kProgressEventMask = EngineEvent::mask(
                  {EngineEvent::kStarted, EngineEvent::kFinished, EngineEvent::kTaskSwitched}),
              kNetworkEventMask = 0x1C00;

// Registers keep the values that earlier tasks have set, so `common` is only changed if the descriptor sets the
// register.
void read_configuration(const MemoryView& descriptor, const qtx_TD_HEADER_t& header,
                        CommonConfiguration& common) {
  const auto word_at = [&](u64 at) { return descriptor.read<u32>(at); };
  for_each_register_position(word_at, descriptor.size(), header, [&](u32 index, u64 at) {
    if (index == CommonConfiguration::kRegisterIndex) common.word = word_at(at);
  });
}
}  // namespace

struct CQtxProgram::Task {
  u32 index, first, last;  // index of this task, and those of the first and the last task of its operation
  TaskDescriptorProperty property, next;
  DescriptorHeader header;
  u32 core_mask;

  bool is_first() const { return index == first; }
  bool is_last() const { return index == last; }
  u32 next_descriptor_size() const { return next.size / sizeof(u32) - 1; }
};

template <typename Handle>
bool CQtxProgram::for_each_task(const Operation& operation, Handle handle) const {
  constexpr u32 kMaxSize = 4096;
  const DescriptorTable& descriptors = sections_.descriptors;
  const MemoryView& text = sections_.text;
  const u32 total = descriptors.count(), first = operation.first_descriptor, last = operation.last_descriptor;
  if (first > total) return REFUSED("start <= pbuf->tot");
  if (last >= total || first > last) return REFUSED("end < pbuf->tot && end >= start");
  NEURAL_TRACE(*this, "Td Prop Section : Tot %d", total);
  CommonConfiguration common;
  u32 switches = 0;
  for (u32 i = first; i <= last; ++i) {
    const TaskDescriptorProperty here = descriptors[i];
    NEURAL_TRACE(*this, "TD Property[%d] : taskId %d offset 0x%x len 0x%x", i, here.task, here.offset,
                 here.size);
    const u64 size = std::max<u64>(here.size, sizeof(DescriptorHeader));
    if (here.offset + size > text.size())
      return REFUSED("TD[%d] exceeds limit (offset, len) (0x%x, %d) section size %lu!", i, here.offset,
                     here.size, text.size());
    const auto header = text.read<qtx_TD_HEADER_t>(here.offset);
    read_configuration(text.subview(here.offset, std::min(here.size, kMaxSize)), header, common);
    switches += header.flags.may_switch;
    if (!handle(Task{i, first, last, here, i < last ? descriptors[i + 1] : TaskDescriptorProperty{}, header,
                     common.core_mask()}))
      return false;
  }
  NEURAL_TRACE(*this, "NetStat numTSR %d nTd %d", switches, total);
  return true;
}

// Returns false if two of the engine's operations share some of their tasks, but not all. The engine reports an
// operation's end at the last task of its chain, so one of the two ends would not be reported.
bool CQtxProgram::are_operations_disjoint() const {
  for (u32 i = 0; i < operationNbr; ++i)
    for (u32 k = 0; k < i; ++k) {
      const Operation one = operation(i), other = operation(k);
      const u32 first = one.first_descriptor, last = one.last_descriptor;
      const bool are_same = first == other.first_descriptor && last == other.last_descriptor,
                 are_apart = last < other.first_descriptor || other.last_descriptor < first;
      if (one.type == 0 && other.type == 0 && !are_same && !are_apart)
        return REFUSED("Operation[%d] shares only some of its tasks with Operation[%d]", i, k);
    }
  return true;
}

bool CQtxProgram::updateTdProp(bool checkTaskIds) {
  totDbgEvent = 0;
  for (u32 i = 0; i < operationNbr; ++i) {
    const Operation each = operation(i);
    if (each.type) continue;
    if (!is_read_only_) {
      if (!updateTdPropOneOperation(each, checkTaskIds)) return false;
      continue;
    }
    if (checks_read_only_ && !updateReadOnlyTdPropOneOperation(each, checkTaskIds)) return false;
    totDbgEvent += kDebugEventTypeCount * (u32{each.last_descriptor} - each.first_descriptor + 1);
  }
  return true;
}

namespace {
bool check_task_number(const auto& task) {
  const u32 number = task.header.identity.task, index = task.index - task.first;
  if (number != task.property.task)
    ZQM_MESSAGE("TaskIDs are inconsisent between TD header and TDProp: %d vs %d", number, task.property.task);
  else if (number != index)
    ZQM_MESSAGE("TaskIDs are inconsisent between TD header and index in TDProp: %d vs %d", number, index);
  else
    return true;
  return false;
}
}  // namespace

bool CQtxProgram::updateTdPropOneOperation(const Operation& operation, bool checkTaskIds) {
  return for_each_task(operation, [&](Task task) {
    repair_descriptor_link(task);
    if (checkTaskIds && !check_task_number(task)) return false;
    if (task.header.engine.cores != task.core_mask)
      return REFUSED("outTd.r.Hdr6.f.ENE == ( (1<< (1<<(pOutQtx->ab.Common.r.Cfg.f.ActiveNE))) - 1)");
    task.header.identity.network = 1;
    task.header.identity.follows = !task.is_first();
    const bool is_end = task.is_first() || task.is_last();
    const u32 events =
        (is_end || fullEvent ? kProgressEventMask : 0) | (checkTaskIds ? kNetworkEventMask : 0);
    task.header.debug.debug_events = events;
    totDbgEvent += static_cast<u32>(std::popcount(events));
    text_->write(task.header, task.property.offset);
    return true;
  });
}

void CQtxProgram::repair_descriptor_link(Task& task) const {
  DescriptorHeader& header = task.header;
  header.identity.is_last = task.is_last();
  if (task.is_last()) {
    header.events.log_events = kLastTaskEventMask;
    header.next = 0;
    return;
  }
  header.events.word = kAddressErrorEventMask;
  if (!header.next) NEURAL_TRACE(*this, "TD Next Pointer is NULL");
  if (header.next != task.next.offset)
    ZQM_ERROR(*this, "TD Next Pointer is not consistent with TD Prop 0x%x 0x%x", header.next,
              task.next.offset);
  if (header.chain.next_size != task.next_descriptor_size())
    ZQM_ERROR(*this, "TD Next Size is not consistent with TD Prop 0x%x 0x%x", +header.chain.next_size,
              task.next.size);
  header.next = task.next.offset;
  header.chain.next_size = task.next_descriptor_size();
}

namespace {
bool check_log_events(const auto& task) {
  const u32 events = task.header.events.log_events;
  const auto wrong = [&] {
    ZQM_LOG("ERR: ", "wrong LogEvent: i=%d, start=%d, end=%d, logEvent=0x%x", task.index, task.first,
            task.last, events);
  };
  if (!task.is_last()) {
    if (events == kAddressErrorEventMask) return true;
    wrong();
    return REFUSED("should be: 0x%x", kAddressErrorEventMask);
  }
  if ((events & kLastTaskEventMask) != kLastTaskEventMask) wrong();
  if (!(events & kFinishedEventMask)) return REFUSED("QTX_TM_EVENT_FINISH_EXECUTION is off\n");
  if (!(events & kAddressErrorEventMask)) return REFUSED("QTX_TM_EVENT_BASE_ADDRESS_ERROR is off\n");
  if (!(events & kCommittedEventMask)) ZQM_LOG("ERR: ", "QTX_TM_EVENT_COMMIT is off\n");
  return !(events & ~kLastTaskEventMask) || REFUSED("Should not have extra other events on\n");
}

bool check_next_descriptor(const auto& task) {
  const DescriptorHeader& header = task.header;
  if (task.is_last()) {
    if (header.next) return REFUSED("outTd.r.Hdr5.f.NextPointer == 0");
    return header.identity.is_last || REFUSED("outTd.r.Hdr0.f.EON == 1");
  }
  if (header.events.exceptions) return REFUSED("outTd.r.Hdr2.f.Exceptions == 0");
  if (header.identity.is_last) return REFUSED("outTd.r.Hdr0.f.EON == 0");
  if (header.next != task.next.offset) {
    ZQM_LOG("ERR: ", "TD Next Pointer is not consistent with TD Prop 0x%x 0x%x", header.next,
            task.next.offset);
    return REFUSED("outTd.r.Hdr5.f.NextPointer == pbuf->prop[i+1].offset");
  }
  return header.chain.next_size == task.next_descriptor_size() ||
         REFUSED("outTd.r.Hdr1.f.NextSize == (pbuf->prop[i+1].len/4 -1 )");
}

bool has_expected_cores(const auto& task) {
  const u32 cores = task.header.engine.cores;
  if (cores == task.core_mask) return true;
  ZQM_LOG("ERR: ", "wrong ENE: i=%d, start=%d, end=%d, dbgEvent=0x%x", task.index, task.first, task.last,
          cores);
  return REFUSED("should be: 0x%x", task.core_mask);
}
}  // namespace

bool CQtxProgram::updateReadOnlyTdPropOneOperation(const Operation& operation, bool checkTaskIds) {
  return for_each_task(operation, [&](const Task& task) {
    if (!check_log_events(task) || !check_next_descriptor(task)) return false;
    if (checkTaskIds && !check_task_number(task)) return false;
    if (task.is_first() && task.header.identity.follows) return REFUSED("outTd.r.Hdr0.f.LNID == 0");
    if (!task.is_first() && !task.header.identity.follows) return REFUSED("outTd.r.Hdr0.f.LNID == 1");
    totDbgEvent += static_cast<u32>(std::popcount(+task.header.debug.debug_events));
    return has_expected_cores(task);
  });
}

#include "neural/engine/hardware/task_manager.h"

#include "kernel/memory/cache.h"
#include "kernel/threads/wait.h"
#include "neural/framework/reports/trace_buffer.h"

namespace {
constexpr u8 queuePriority[kTaskQueueCount] = {1, 2, 3, 4, 5, 6, 30, 31};
constexpr u32 flushQueuePriority = 15;
constexpr u32 kMicrosecondsPerMillisecond = 1000;
constexpr u32 kPollInterval = 20;  // in microseconds; used while waiting for the networks of all queues

// Parameters of the next network. Writing the last register starts it.
using DescriptorListAddressRegister = WordRegister<0x1D000>;
union DescriptorListSizeRegister {
  static constexpr u32 offset = 0x1D004;
  u32 word = 0;
  Field32<0, 15> count;
  Field32<16, 23> first_size;  // in words, minus one
};
union Enqueue {
  static constexpr u32 offset = 0x1D008;
  u32 word = 0;
  Field32<0, 5> priority;
  Field32<8, 10> queue;
};
union ControlRegister {
  static constexpr u32 offset = 0x1D00C;
  u32 word = 0;
  Bit32<13> enabled;
};
union LastCommittedTaskRegister {
  static constexpr u32 offset = 0x1D03C;
  u32 word = 0;
  Field32<0, 15> task;
  Field32<16, 23> network;
};
union Status {
  static constexpr u32 offset = 0x1D054;
  u32 word = 0;
  Bit32<0> idle;
};
union AbortRegister {
  static constexpr u32 offset = 0x1D0F0;
  u32 word = 0;
  Field32<0, 2> queue;
  Bit32<4> runs;
};

// Registers of each queue.
constexpr u32 kQueueRegistersSize = 0xC0;
using TaskPreparationRegister = WordRegister<0x1E000>;
union Pending {
  static constexpr u32 offset = 0x1E00C;
  u32 word = 0;
  Field32<0, 15> count;
};
union PriorityRegister {
  static constexpr u32 offset = 0x1E010;
  u32 word = 0;
  Field32<0, 5> TQPriority;
};

// Registers of each queue's slots.
struct SlotRegisters {
  u32 bars, network, size, address;
};
constexpr SlotRegisters kSlots[kQueueSlotCount] = {{0x20, 0x40, 0x70, 0x74}, {0x4C, 0x6C, 0x44, 0x48}};
union NetworkRegister {
  u32 word = 0;
  Bit32<0> valid;
  Field32<8, 15> NID;
};
constexpr u32 kWordSize = sizeof(u32), kDescriptorSizeShift = 24;

template <typename Register>
Register read_queue_register(Registers engine, u32 queue) {
  ZQM_ASSERT_TEXT(queue < kTaskQueueCount, "queueId < 8");
  return read<Register>(engine, queue * kQueueRegistersSize);
}
void set_priority(Registers engine, u32 queue, u32 priority) {
  write(engine, PriorityRegister{priority}, queue * kQueueRegistersSize);
}
u64 queue_registers_address(Registers engine, u32 queue) {
  return engine.base + TaskPreparationRegister::offset + queue * kQueueRegistersSize;
}
}  // namespace

CVrbTMDrvY59::CVrbTMDrvY59(Registers engine) : CDeviceDriver("VrbTMDrv", nullptr, engine) {
  ZQM_ASSERT_TEXT(!pInstance, "pInstance == __null");
  pInstance = this;
  CVrbTMDrvY59::Reset();
}

int CVrbTMDrvY59::Reset() {
  for (u32 queue = 0; queue < kTaskQueueCount; ++queue) {
    set_priority(registers(), queue, queuePriority[queue]);
    NEURAL_TRACE(*this, "Offset 0x%ld with value %d",
                 0l + PriorityRegister::offset + queue * kQueueRegistersSize, queuePriority[queue]);
  }
  write(registers(), WordRegister<0x1D064>{0x0400'0000});
  write(registers(), WordRegister<0x1D06C>{6});
  return 0;
}

bool CVrbTMDrvY59::can_enqueue(const sQtxEngineRequest& request) {
  constexpr u64 kAlignment = 256, kBlock = 16 << 10, kMaxWords = 256;
  const u64 address = request.tdAddress, size = request.tdSize;
  const char* obstacle;
  if (address % kAlignment)
    obstacle = "0 == (addr & 0xFF)";
  else if (!size || (address + size - 1) / kBlock != address / kBlock)
    obstacle = "((addr + size) >> 14 << 14) == (addr >> 14 << 14)";
  else if (size % kWordSize || size / kWordSize > kMaxWords)
    obstacle = "0 == (size & 0x3)";
  else if (size < sizeof(DescriptorHeader))
    obstacle = "tdSize >= (sizeof(qtx_TD_HEADER_t) - 4)";
  else if (request.totTdNbr > kMaxQueuedTasks)
    obstacle = "tq_curr_td_count <= 0xFFFF";
  else
    return true;
  ZQM_MESSAGE("%s", obstacle);
  return false;
}

void CVrbTMDrvY59::enqueueTM(const sQtxEngineRequest& request, u32 queue, u32 slot, u32 network) const {
  constexpr u32 kTries = 10'000;
  for (u32 i = 0; getTQCount(queue) && i < kTries; ++i) {
  }
  if (debug_level() & kTraceTextsEnabled) {
    for (u32 i = 0; i < Operation::kMaxBaseAddresses; ++i)
      NEURAL_TRACE(*this, "bar %d: 0x%x\n", i, request.bar[i]);
    NEURAL_TRACE(*this, "Pushing a TD List with NID %d slot %d queue %d\n", network, slot, queue);
  }
  const u64 block = queue_registers_address(registers(), queue);
  const auto set = [&](u32 offset, u32 value) { write_register32(block + offset, value); };
  const u32 first_size = request.tdSize / kWordSize - 1, address = static_cast<u32>(request.tdAddress);
  const SlotRegisters &own = kSlots[slot], &other = kSlots[slot ^ 1];

  NetworkRegister in_slot;
  in_slot.valid = 1;
  in_slot.NID = network;
  set(0, 1);
  set(own.network, in_slot.word);
  for (u32 i = 0; i < Operation::kMaxBaseAddresses; ++i) set(own.bars + i * kWordSize, request.bar[i]);
  set(own.size, first_size << kDescriptorSizeShift);
  set(own.address, address);
  set(other.size, 0);
  set(other.address, 0);

  DescriptorListSizeRegister size;
  size.count = request.totTdNbr;
  size.first_size = first_size;
  Enqueue start;
  start.priority = queuePriority[queue];
  start.queue = queue;
  write(registers(), DescriptorListAddressRegister{address});
  write(registers(), size);
  write_release(registers(), start);
}

void CVrbTMDrvY59::ClearNID(u32 queue, u32 slot, u32 network) const {
  NetworkRegister ended;
  ended.NID = network;
  write_register32(queue_registers_address(registers(), queue) + kSlots[slot].network, ended.word);
}

u32 CVrbTMDrvY59::getTQCount(u32 queue) const {
  return read_queue_register<Pending>(registers(), queue).count;
}

bool CVrbTMDrvY59::WaitedOut(u32 queue, u32 tries) const {
  for (; tries; --tries) {
    if (!getTQCount(queue)) return true;
    sleep_for(kMicrosecondsPerMillisecond);
  }
  return false;
}

void CVrbTMDrvY59::FlushQueue(u32 queue) const {
  RaiseQueuePriorityForFlush(queue);
  while (const u32 count = getTQCount(queue)) {
    NEURAL_TRACE(*this, "Flushing the TQ %d with pending %d networks\n", queue, count);
    sleep_for(kMicrosecondsPerMillisecond);
  }
  RestoreQueuePriorityFromFlush(queue);
}

bool CVrbTMDrvY59::isQueueFlushing(u32 queue) const {
  const u32 priority = read_queue_register<PriorityRegister>(registers(), queue).TQPriority;
  ZQM_ASSERT_TEXT(
      priority == queuePriority[queue] || priority == flushQueuePriority,
      "tqPrty.f.TQPriority == queuePriority[queueId] || tqPrty.f.TQPriority == flushQueuePriority");
  return priority == flushQueuePriority;
}
void CVrbTMDrvY59::RaiseQueuePriorityForFlush(u32 queue) const {
  if (isQueueFlushing(queue)) return;
  set_priority(registers(), queue, flushQueuePriority);
  ZQM_ASSERT_TEXT(isQueueFlushing(queue), "tqPrty.f.TQPriority == flushQueuePriority");
}
void CVrbTMDrvY59::RestoreQueuePriorityFromFlush(u32 queue) const {
  if (isQueueFlushing(queue)) set_priority(registers(), queue, queuePriority[queue]);
}

void CVrbTMDrvY59::DisableTQs() const {
  modify<ControlRegister>(registers(), [](ControlRegister& control) { control.enabled = 0; });
}
void CVrbTMDrvY59::EnableTQs() const {
  modify<ControlRegister>(registers(), [](ControlRegister& control) { control.enabled = 1; });
}
bool CVrbTMDrvY59::is_idle() const { return read<Status>(registers()).idle; }
bool CVrbTMDrvY59::waitTMIdle(u32 milliseconds) const {
  for (u32 left = milliseconds * kMicrosecondsPerMillisecond / kPollInterval; !is_idle(); --left) {
    if (!left) return false;
    sleep_for(kPollInterval);
  }
  return true;
}

void CVrbTMDrvY59::AbortTQ(u32 queue) const {
  AbortRegister abort;
  abort.queue = queue;
  abort.runs = 1;
  write(registers(), abort);
  while (read<AbortRegister>(registers()).runs) sleep_for(kPollInterval);
  set_priority(registers(), queue, queuePriority[queue]);
}

void CVrbTMDrvY59::GetLastCommittedTDInfo(u32* network, u32* task) const {
  const auto last = read<LastCommittedTaskRegister>(registers());
  *network = last.network;
  *task = last.task;
}

bool CVrbTMDrvY59::ParseTD(const void* text, u64 size, QTXRegs_t& image, qtx_TD_HEADER_t& header,
                           bool) const {
  if (!read_header(text, size, header)) return false;
  for_each_register(text, size, header, [&](u32 index, u32 value) { image.words[index] = value; });
  return true;
}

bool CVrbTMDrvY59::GenerateTD(void* text, u64& size, const QTXRegs_t& image, const qtx_TD_HEADER_t& header,
                              bool) const {
  if (!generate_descriptor(text, size, image, header, kDescriptorGroupCount)) return false;
  KSQ_cache_clean(text, size);
  return true;
}

void CVrbTMDrvY59::StopTqEnable(u32, u32, u32) const {
  ZQM_ERROR(*this, "StopTq not supported");
  zqm_assertion_failed(__FILE_NAME__, __LINE__, "0");
}

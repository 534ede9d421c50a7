// The report channels, with statistics for the host, that every image has.
#include "common/writer.h"
#include "kernel/crash.h"
#include "kernel/host/io_reporting.h"
#include "kernel/image/link.h"
#include "kernel/memory/malloc.h"
#include "kernel/platform/platform.h"
#include "kernel/power/power.h"
#include "kernel/protocol/crashlog_format.h"
#include "kernel/threads/stack_watermark.h"
#include "kernel/trace/pulvo.h"

namespace {
constexpr u64 kUsedStackChannelId = pack_name("KQSTKU"), kStackSizeChannelId = pack_name("KQSTKA"),
              kThreadTimeChannelId = pack_name("KQThExTt"),
              kInterruptsMaskedTimeChannelId = pack_name("KQThPDTt");

u32 thread_report_element_count() { return KSQ_dev_platform.thread_report_size; }

u64 power_state_time(void*, u32 index, u64* count) {
  const KSQ_power_times times = _ksq_power_get_times();
  const bool on = index == 1;
  *count = on ? _ksq_power_wake_count() : _ksq_power_sleep_count();
  return _ksq_timer_ticks_to_us(on ? times.awake : times.asleep);
}

// Calls `read` with the stack that the channel's element `index` describes: the stack of the thread with this number
// or, for the last element, the stack of the interrupt handlers.
template <typename Read>
u64 read_stack_size(u64 channel, u32 index, Read read) {
  if (index + 1 == thread_report_element_count()) {
    const u64 base = link_symbol_value(__ksq_irq_stack);
    return read(base, link_symbol_value(__ksq_crt_irq_stack_top) - base);
  }
  const LockGuard guard(_ksq_thread_list_lock);
  const _ksq_thread* const thread = _ksq_thread_from_id(index);
  if (!thread) return 0;
  ignore(_ksq_ioreport_set_element_name(channel, index, thread->name));
  return read(thread->stack_base, thread->stack_size);
}

u64 used_stack_size(void*, u32 index) {
  return read_stack_size(kUsedStackChannelId, index, _ksq_stack_unused_bytes);
}
u64 total_stack_size(void*, u32 index) {
  return read_stack_size(kStackSizeChannelId, index, [](u64, u64 size) { return size; });
}

// Returns the context that an element of a time channel describes: a thread, or, for the last three elements,
// interrupts, exceptions or sleep.
u32 context_of_report_element(u32 index) {
  switch (thread_report_element_count() - index) {
    case 1: return kInterruptContext;
    case 2: return kExceptionContext;
    case 3: return kSleepContext;
    default: return index;
  }
}

u64 context_time(u64 channel, u32 index, bool masked, u64* count) {
  const u32 context = context_of_report_element(index);
  u64 ticks = 0;
  const LockGuard guard(_ksq_thread_list_lock);
  if (context == index) {
    const _ksq_thread* const thread = _ksq_thread_from_id(index);
    if (!thread) return 0;
    ignore(_ksq_ioreport_set_element_name(channel, index, thread->name));
  }
  if (!_ksq_pulvo_read_accounting(context, masked, &ticks, count)) return 0;
  return _ksq_timer_ticks_to_us(ticks);
}
u64 thread_time(void*, u32 index, u64* count) {
  return context_time(kThreadTimeChannelId, index, false, count);
}
u64 interrupts_masked_time(void*, u32 index, u64* count) {
  return context_time(kInterruptsMaskedTimeChannelId, index, true, count);
}

const char* const kPowerStateNames[] = {"OFF", "ON"};

// A channel with this number of elements gets Platform::thread_report_size elements instead, one for each thread.
constexpr u32 kOneArrayElementPerThread = 0;

constexpr KSQ_ioreport_channel single_value_channel(const char* id, const char* name, u32 category, u64 unit,
                                                    KSQ_ioreport_value read) {
  return {pack_name(id), name, "Power", category, unit, 1, kIoReportSimple, {.simple = read}, nullptr};
}
constexpr KSQ_ioreport_channel stack_size_channel(u64 id, const char* name, KSQ_ioreport_array_value read) {
  return {id, name, name, 8, kUnitBytes, kOneArrayElementPerThread, kIoReportArray, {.array = read}, nullptr};
}
constexpr KSQ_ioreport_channel time_channel(u64 id, const char* name, KSQ_ioreport_state_value read) {
  return {id,
          name,
          "Performance",
          8,
          kUnitMicroseconds,
          kOneArrayElementPerThread,
          kIoReportState,
          {.state = read},
          nullptr};
}

// kernel/protocol/ioreport_format.h says which sleeps these channels count.
constexpr KSQ_ioreport_channel kChannels[] = {
    single_value_channel("KQDutyCl", "Duty cycle", 2, kUnitNone,
                         [](void*) -> u64 { return KSQ_power_get_duty_cycle(); }),
    single_value_channel("KQSlpCnt", "Sleep count", 2, kUnitCount,
                         [](void*) -> u64 { return _ksq_power_sleep_count(); }),
    single_value_channel("KQWakCnt", "Wake count", 2, kUnitCount,
                         [](void*) -> u64 { return _ksq_power_wake_count(); }),
    {pack_name("KQOnOfft"),
     "Power state",
     "Power",
     2,
     kUnitMicroseconds,
     2,
     kIoReportState,
     {.state = power_state_time},
     nullptr,
     kPowerStateNames,
     2},
    single_value_channel("KQHPFREE", "Free heap", 8, kUnitBytes, [](void*) { return KSQ_heap_free(); }),
    single_value_channel("KQHPALL", "Total heap", 8, kUnitBytes, [](void*) { return KSQ_heap_size(); }),
    stack_size_channel(kUsedStackChannelId, "Used stack", used_stack_size),
    stack_size_channel(kStackSizeChannelId, "Total stack", total_stack_size),
    single_value_channel("KQNumCPU", "CPU count", 2, kUnitCount, [](void*) -> u64 { return 1; }),
    time_channel(kThreadTimeChannelId, "Thread time", thread_time),
    time_channel(kInterruptsMaskedTimeChannelId, "IRQ disabled time", interrupts_masked_time),
};

// Registers all channels, even those that do not fit into the host's current buffer. Returns false if there is no
// buffer.
bool register_channels() {
  const u32 count = thread_report_element_count();
  for (KSQ_ioreport_channel channel : kChannels) {
    if (channel.count == kOneArrayElementPerThread) channel.count = count;
    if (_ksq_ioreport_register_channel(&channel) == KSQ_ST_NOT_READY) return false;
  }
  for (const u64 stack : {kUsedStackChannelId, kStackSizeChannelId})
    ignore(_ksq_ioreport_set_element_name(stack, count - 1, "IRQ"));
  for (const u64 time : {kThreadTimeChannelId, kInterruptsMaskedTimeChannelId}) {
    ignore(_ksq_ioreport_set_element_name(time, count - 1, "IRQ"));
    ignore(_ksq_ioreport_set_element_name(time, count - 2, "SVC"));
  }
  return true;
}

u32 write_power_counters(void*, u8* output, u32 capacity) {
  Writer writer({output, capacity});
  const bool fits = writer.write(CrashPowerCounters{_ksq_power_sleep_count(), _ksq_power_wake_count(),
                                                    static_cast<u8>(KSQ_power_get_duty_cycle())});
  if (!fits) _ksq_crashlog_truncated();
  return writer.used();
}
}  // namespace

void _ksq_ioreport_platform_power_changed(void*, const KSQ_power_change& change) {
  if (!change.is_power_up() || !change.resets_session) return;
  static bool has_crash_section = false, has_channels = false;
  if (!has_crash_section) {
    const KSQ_status status =
        KSQ_crashlog_register_handler(kCrashPowerCounters, 0x100, write_power_counters, nullptr);
    has_crash_section = status == KSQ_ST_OK;
  }
  if (!has_channels) has_channels = register_channels();
}

#include "kernel/trace/pulvo.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/threads/thread.h"
#include "kernel/time/generic_timebase.h"
#include "kernel/time/timer.h"
#include "kernel/trace/accounts.h"
#include "kernel/trace/pulvo_ring.h"

u8 _ksq_pulvo_active = 0;
u8 _ksq_pulvo_times_interrupts = 0;

constinit CpuTimeAccounts _ksq_accounts;

namespace {
constexpr u32 kInterruptMaskingFlagIndex = 0;  // index of a filter flag
constexpr CpuTimeAccounts& accounts = _ksq_accounts;
}  // namespace

// Only accessed with interrupts masked. The name is unique, so that tools can find the ring.
struct PulvoTrace {
  PulvoRing ring;
  KSQ_dev_handle* listener = nullptr;
  bool accounts = false;
  u32 flags = 0;  // filter flags that the application has set
};
constinit PulvoTrace _ksq_pulvo_trace;

namespace {
constexpr PulvoTrace& state = _ksq_pulvo_trace;

u64 to_timebase(u64 counter) { return counter + KSQ_DEV_TIMEBASE.offset; }
bool traces_interrupt_masking() { return state.flags >> kInterruptMaskingFlagIndex & 1; }

ContextRunTimes* times_of_transition(u32 kind) {
  switch (kind) {
    case kToException: return &accounts.exception;
    case kToInterrupt: return &accounts.interrupt;
    case kToSleep: return &accounts.sleep;
    case kToLowPower: return &accounts.low_power;
    default: return accounts.running();
  }
}

void trace_end_of_current_context(u64 now) {
  if (state.ring.is_on())
    state.ring.add_context_switch(accounts.current->context, now - accounts.began,
                                  to_timebase(accounts.began));
}

void switch_to_context(ContextRunTimes* next, u64 now, bool count) {
  trace_end_of_current_context(now);
  accounts.end_interrupts_masked_period(now);
  accounts.switch_to_account(next, now);
  next->cpu.count += count;
}

// While neither the accounts nor the trace are on, time is not charged to any context.
void update_time_accounting() {
  const bool was_active = _ksq_pulvo_active;
  _ksq_pulvo_active = 0;
  if (state.accounts) _ksq_pulvo_active |= kCpuTimeAccountingActive;
  if (state.ring.is_on()) _ksq_pulvo_active |= kTracingActive;
  _ksq_pulvo_times_interrupts = state.accounts || (state.ring.is_on() && traces_interrupt_masking());
  if (was_active == (_ksq_pulvo_active != 0)) return;
  switch_to_context(_ksq_pulvo_active ? accounts.running() : &accounts.unassigned, read_counter(), false);
}

// Records that interrupts were masked or unmasked, unless there is no current thread. Not inlined, so that the callers
// need no stack frame while the trace is off.
[[gnu::noinline]] void trace_interrupt_masking(bool masked, u64 now) {
  if (accounts.current != &accounts.unassigned && traces_interrupt_masking())
    state.ring.add_interrupt_mask_change(masked, now - accounts.began, to_timebase(accounts.began));
}
}  // namespace

void _ksq_pulvo_interrupt_began() {
  if (CpuTimeAccounts::thread()) switch_to_context(&accounts.interrupt, read_counter(), true);
}

void _ksq_pulvo_interrupt_ended() {
  if (!CpuTimeAccounts::thread()) return;
  switch_to_context(accounts.running(), read_counter(), false);
  _ksq_pulvo_notify_listener();
}

// Each thread switch also counts as an exception, but takes less than a tick. The trace therefore shows the end of the
// current context, followed by an exception of duration 0.
void _ksq_pulvo_switched(const _ksq_thread* next) {
  const u64 now = read_counter();
  if (state.ring.is_on()) {
    trace_end_of_current_context(now);
    state.ring.add_context_switch(kExceptionContext, 0, to_timebase(now));
  }
  accounts.end_interrupts_masked_period(now);
  accounts.begin_thread_period(next, now);
}

void _ksq_pulvo_account_and_switch(const _ksq_thread* next, u64 masks) {
  accounts.begin_thread_period(next, read_counter());
  _ksq_arch_switch_to(next->context, masks);
}

void _ksq_pulvo_trace_and_switch(const _ksq_thread* next, u64 masks) {
  _ksq_pulvo_switched(next);
  _ksq_arch_switch_to(next->context, masks);
}

void _ksq_pulvo_transition_context_slow(u32 kind, bool count, bool is_masked) {
  if (!CpuTimeAccounts::thread() || kind < kToThread || kind > kToLowPower) return;
  const u64 now = read_counter();
  switch_to_context(times_of_transition(kind), now, count);
  if (is_masked) accounts.masked_since = now;
}

void _ksq_pulvo_trace_sleep(u64 now) { trace_end_of_current_context(now); }
void _ksq_pulvo_begin_wait() { _ksq_pulvo_fall_asleep(read_counter()); }

void _ksq_pulvo_interrupt_timing_start(u32 was_enabled) {
  if (!was_enabled) return;
  const u64 now = read_counter();
  accounts.begin_interrupts_masked_period(now);
  if (state.ring.is_on()) [[unlikely]]
    trace_interrupt_masking(true, now);
}

void _ksq_pulvo_interrupt_timing_stop(u32 enable) {
  if (!enable) return;
  if (state.ring.is_on()) [[unlikely]]
    trace_interrupt_masking(false, read_counter());
  if (accounts.masked_since) accounts.end_interrupts_masked_period(read_counter());
}

ContextRunTimes* _ksq_pulvo_thread_init() {
  void* const time_capsule = std::calloc(1, sizeof(ContextRunTimes));
  KSQ_CHECK(time_capsule, "time_capsule");
  return static_cast<ContextRunTimes*>(time_capsule);
}

void _ksq_pulvo_start_up_adopted() {
  const InterruptGuard masked;
  if (!_ksq_pulvo_active) return;
  accounts.current = accounts.running();
  ++accounts.current->cpu.count;
  // count_exceptions() also counts this entry of the thread as an exception. But the start-up context has become a
  // thread without a thread switch, so one exception is subtracted here.
  --accounts.exception.cpu.count;
}

void _ksq_pulvo_thread_ended(const ContextRunTimes* block) {
  const InterruptGuard masked;
  accounts.exception.cpu.count += block->cpu.count;
  if (accounts.current == block) accounts.current = &accounts.unassigned;
}

void _ksq_pulvo_account(bool on) {
  const InterruptGuard masked;
  state.accounts = on;
  update_time_accounting();
}

namespace {
// Restores the thread's interrupt state, then notifies the trace's listener. If interrupts stay masked, the listener is
// notified after the next interrupt.
void restore_interrupts(u32 token) {
  KSQ_restore_interrupts(token);
  if (token) _ksq_pulvo_notify_listener();
}
}  // namespace

void KSQ_pulvo_trace_buffer_enable(u32* buffer, u32 words) {
  const u32 token = KSQ_disable_interrupts();
  state.ring.start(buffer, words);
  update_time_accounting();
  restore_interrupts(token);
}

void _ksq_pulvo_set_filter_flag(u32 index) {
  const InterruptGuard masked;
  state.flags |= 1u << index;
  update_time_accounting();
}

void _ksq_pulvo_set_listener(KSQ_dev_handle* device, u32 flush_threshold) {
  const InterruptGuard masked;
  state.listener = device;
  state.ring.flush_threshold = flush_threshold;
}

void _ksq_pulvo_notify_listener() {
  constexpr u32 kNotify = 12;
  if (std::exchange(state.ring.flush_pending, false) && state.listener)
    ignore(_ksq_dev_control(state.listener, kNotify));
}

void KSQ_pulvo_trace_buffer_add_bytes(std::span<const u8> bytes) {
  const u32 token = KSQ_disable_interrupts();
  if (state.ring.is_on())
    state.ring.add_data(bytes, read_counter() - accounts.began, to_timebase(accounts.began));
  restore_interrupts(token);
}

void KSQ_pulvo_trace_buffer_add_user_string(const char* text) {
  KSQ_pulvo_trace_buffer_add_bytes({reinterpret_cast<const u8*>(text), std::strlen(text)});
}

PulvoChunk _ksq_pulvo_read_words(std::span<u32> words) {
  const u32 token = KSQ_disable_interrupts();
  const bool was_full = state.ring.is_full();
  const PulvoChunk piece{state.ring.remove(words), was_full};
  restore_interrupts(token);
  return piece;
}

namespace {
// Returns the number of exceptions including all thread switches, which are only counted in the accounts of the
// threads.
u64 count_exceptions() {
  u64 count = accounts.exception.cpu.count;
  for (u32 id = 0; id < _ksq_thread_list_size; ++id)
    if (const _ksq_thread* const thread = _ksq_thread_from_id(id)) count += thread->accounting->cpu.count;
  return count;
}
}  // namespace

bool _ksq_pulvo_read_accounting(u32 context, bool masked, u64* ticks, u64* count) {
  const InterruptGuard off;  // prevents changes during the calculation
  const ContextRunTimes* block = nullptr;
  // Whether interrupts are always masked in the context, so that all of its time is masked time.
  bool runs_masked = false;
  switch (context) {
    case kLowPowerContext: block = &accounts.low_power; break;
    case kSleepContext: block = &accounts.sleep; break;
    case kInterruptContext:
      block = &accounts.interrupt;
      runs_masked = true;
      break;
    case kExceptionContext:
      block = &accounts.exception;
      runs_masked = true;
      break;
    case kCurrentContext: block = accounts.current; break;
    default:
      if (const _ksq_thread* const thread = _ksq_thread_from_id(context)) block = thread->accounting;
  }
  if (!block) return false;
  masked &= !runs_masked;
  const TimeAccount& account = masked ? block->masked : block->cpu;
  *ticks = account.ticks;
  if (block == accounts.current) {
    const u64 running_since = masked ? accounts.masked_since : accounts.began;  // 0: nothing is running
    if (running_since) *ticks += read_counter() - running_since;
  }
  *count = account.count;
  if (context == kExceptionContext) *count = count_exceptions();
  if (context == kLowPowerContext) *count += accounts.sleep.cpu.count;
  return true;
}

u64 KSQ_pulvo_get_ticks(u32 which, u32 context) {
  if (!state.accounts) _ksq_pulvo_account(true);
  u64 ticks = 0, count;
  if (which == KSQ_PULVO_EXECUTION || which == KSQ_PULVO_INTERRUPTS)
    _ksq_pulvo_read_accounting(context, which == KSQ_PULVO_INTERRUPTS, &ticks, &count);
  return ticks;
}
u64 KSQ_pulvo_get_time(u32 which, u32 context) {
  return _ksq_timer_ticks_to_us(KSQ_pulvo_get_ticks(which, context));
}

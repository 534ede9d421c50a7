#include "kernel/trace/pulvo.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "kernel/assert.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/exceptions/interrupts.h"
#include "kernel/threads/thread.h"
#include "kernel/time/generic_timebase.h"
#include "kernel/time/timer.h"
#include "kernel/trace/pulvo_ring.h"

u8 _ksq_pulvo_active = 0;
u8 _ksq_pulvo_times_interrupts = 0;

namespace {
constexpr u32 kTraceInterruptMasking = 0;  // filter flag

constinit AccountingBlock nobody;  // charged while there is no thread
}  // namespace

// Touched with interrupts masked. Its name is unique, so that tools find the ring.
struct PulvoTrace {
  PulvoRing ring;
  KSQ_dev_handle* listener = nullptr;
  bool accounts = false;
  u32 flags = 0;  // what the application wants traced
  AccountingBlock* current = &nobody;
  u64 switched_at = 0;  // when its context began, as the core counts
  u64 masked_at = 0;    // since when it has interrupts masked, if it has
  // The core sleeps within a low-power state, and that is what the trace shows.
  AccountingBlock low_power{.context = kLowPowerContext}, sleep{.context = kLowPowerContext};
  AccountingBlock interrupt{.context = kInterruptContext}, exception{.context = kExceptionContext};
};
constinit PulvoTrace _ksq_pulvo_trace;

namespace {
constexpr PulvoTrace& state = _ksq_pulvo_trace;

u64 time_of(u64 counter) { return counter + KSQ_DEV_TIMEBASE.offset; }

_ksq_thread* current_thread() {
  _ksq_thread* const thread = _ksq_current_threads[0];
  return thread == KSQ_THREAD_INIT_THREAD ? nullptr : thread;
}

AccountingBlock* block_of(u32 kind) {
  switch (kind) {
    case kToException: return &state.exception;
    case kToInterrupt: return &state.interrupt;
    case kToSleep: return &state.sleep;
    case kToLowPower: return &state.low_power;
    default: return _ksq_current_threads[0]->accounting;
  }
}

void end_masked(u64 now) {
  if (state.masked_at) state.current->masked.ticks += now - state.masked_at;
  state.masked_at = 0;
}

// The end of one context is the beginning of the next.
[[gnu::always_inline]] inline void charge(AccountingBlock* next, u64 now, bool count) {
  state.current->cpu.ticks += now - state.switched_at;
  state.current = next;
  state.switched_at = now;
  next->cpu.count += count;
}

[[gnu::always_inline]] inline void account_for_switch(const _ksq_thread* next, u64 now) {
  ++state.exception.cpu.count;
  charge(next->accounting, now, true);
}

[[gnu::noinline]] void pass_on(AccountingBlock* next, u64 now, bool count) {
  if (state.ring.is_on())
    state.ring.switched(state.current->context, now - state.switched_at, time_of(state.switched_at));
  end_masked(now);
  charge(next, now, count);
}

// Nobody is charged with time that was not recorded.
void update_activity() {
  const bool was_active = _ksq_pulvo_active;
  _ksq_pulvo_active = state.accounts * kReadsAccounts | state.ring.is_on() * kReadsTrace;
  _ksq_pulvo_times_interrupts =
      state.accounts || (state.ring.is_on() && state.flags >> kTraceInterruptMasking & 1);
  if (was_active == (_ksq_pulvo_active != 0)) return;
  pass_on(_ksq_pulvo_active && current_thread() ? block_of(kToThread) : &nobody, read_counter(), false);
}

// Thread switches and interrupts are many, and mostly there are only accounts to keep. What has to be traced, too,
// stands apart, to spare the others a stack frame. No section with masked interrupts is under way then.
[[gnu::noinline]] void trace_masking(bool masked, u64 now) {
  if (state.flags >> kTraceInterruptMasking & 1)
    state.ring.masked(masked, now - state.switched_at, time_of(state.switched_at));
}

[[gnu::noinline]] void trace_interrupt_begin(u64 now) {
  if (current_thread()) pass_on(block_of(kToInterrupt), now, true);
}

[[gnu::noinline]] void trace_interrupt_end(u64 now) {
  pass_on(block_of(kToThread), now, false);
  _ksq_pulvo_notify_listener();
}

// Through an exception that takes no time.
[[gnu::noinline]] void trace_switch(const _ksq_thread* next, u64 now) {
  state.ring.switched(state.current->context, now - state.switched_at, time_of(state.switched_at));
  state.ring.switched(kExceptionContext, 0, time_of(now));
  end_masked(now);
  account_for_switch(next, now);
}
}  // namespace

void _ksq_pulvo_interrupt_began() {
  const u64 now = read_counter();
  if (state.ring.is_on()) [[unlikely]]
    return trace_interrupt_begin(now);
  charge(block_of(kToInterrupt), now, true);
}

void _ksq_pulvo_interrupt_ended() {
  const u64 now = read_counter();
  if (!current_thread()) [[unlikely]]
    return charge(&nobody, now, false);
  if (state.ring.is_on()) [[unlikely]]
    return trace_interrupt_end(now);
  charge(block_of(kToThread), now, false);
}

void _ksq_pulvo_switched(const _ksq_thread* next) {
  const u64 now = read_counter();
  if (state.ring.is_on()) [[unlikely]]
    return trace_switch(next, now);
  account_for_switch(next, now);
}

void _ksq_pulvo_account_and_give_way(const _ksq_thread* next) {
  account_for_switch(next, read_counter());
  _ksq_arch_give_way(next->context);
}

void _ksq_pulvo_trace_and_give_way(const _ksq_thread* next) {
  trace_switch(next, read_counter());
  _ksq_arch_give_way(next->context);
}

void _ksq_pulvo_transition_context_slow(u32 kind, bool count, bool is_masked) {
  if (!current_thread() || kind < kToThread || kind > kToLowPower) return;
  const u64 now = read_counter();
  pass_on(block_of(kind), now, count);
  if (is_masked) state.masked_at = now;
}

void _ksq_pulvo_fall_asleep_slow(u64 now) {
  if (!current_thread()) return;
  pass_on(&state.sleep, now - KSQ_DEV_TIMEBASE.offset, true);
  ++state.low_power.cpu.count;
}

void _ksq_pulvo_wake_slow(u64 now) {
  if (!current_thread()) return;
  pass_on(block_of(kToThread), now - KSQ_DEV_TIMEBASE.offset, false);
  state.masked_at = now - KSQ_DEV_TIMEBASE.offset;  // interrupts stay masked for a while
}

void _ksq_pulvo_interrupt_timing_start(u32 was_enabled) {
  if (!was_enabled || state.current == &nobody) return;
  const u64 now = read_counter();
  state.masked_at = now;
  ++state.current->masked.count;
  if (state.ring.is_on()) [[unlikely]]
    trace_masking(true, now);
}

void _ksq_pulvo_interrupt_timing_stop(u32 enable) {
  if (!enable || state.current == &nobody) return;
  const u64 now = read_counter();
  end_masked(now);
  if (state.ring.is_on()) [[unlikely]]
    trace_masking(false, now);
}

AccountingBlock* _ksq_pulvo_thread_init() {
  void* const time_capsule = std::calloc(1, sizeof(AccountingBlock));
  KSQ_CHECK(time_capsule, "time_capsule");
  return static_cast<AccountingBlock*>(time_capsule);
}

void _ksq_pulvo_start_up_adopted() {
  const InterruptsOff masked;
  const _ksq_thread* const thread = current_thread();
  if (!_ksq_pulvo_active) return;
  state.current = thread->accounting;
  ++state.current->cpu.count;
}

void _ksq_pulvo_thread_ended(const AccountingBlock* block) {
  const InterruptsOff masked;
  if (state.current == block) state.current = &nobody;
}

void _ksq_pulvo_account(bool on) {
  const InterruptsOff masked;
  state.accounts = on;
  update_activity();
}

namespace {
// A thread that has just written may be the one to speak up; otherwise the next interrupt is.
void restore_interrupts(u32 token) {
  KSQ_restore_interrupts(token);
  if (token) _ksq_pulvo_notify_listener();
}
}  // namespace

void KSQ_pulvo_trace_buffer_enable(u32* buffer, u32 words) {
  const u32 token = KSQ_disable_interrupts();
  state.ring.start(buffer, words);
  update_activity();
  restore_interrupts(token);
}

void _ksq_pulvo_set_filter_flag(u32 index) {
  const InterruptsOff masked;
  state.flags |= 1u << index;
  update_activity();
}

void _ksq_pulvo_set_listener(KSQ_dev_handle* device, u32 flush_threshold) {
  const InterruptsOff masked;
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
    state.ring.data(bytes, read_counter() - state.switched_at, time_of(state.switched_at));
  restore_interrupts(token);
}

void KSQ_pulvo_trace_buffer_add_user_string(const char* text) {
  KSQ_pulvo_trace_buffer_add_bytes({reinterpret_cast<const u8*>(text), std::strlen(text)});
}

PulvoPiece _ksq_pulvo_take(std::span<u32> words) {
  const u32 token = KSQ_disable_interrupts();
  const bool was_full = state.ring.is_full();
  const PulvoPiece piece{state.ring.take(words), was_full};
  restore_interrupts(token);
  return piece;
}

bool _ksq_pulvo_read_accounting(u32 context, bool masked, u64* ticks, u64* count) {
  const InterruptsOff off;  // no transition comes in between
  const AccountingBlock* block = nullptr;
  bool runs_masked = false;  // all the time, without telling
  switch (context) {
    case kLowPowerContext: block = &state.low_power; break;
    case kSleepContext: block = &state.sleep; break;
    case kInterruptContext: block = &state.interrupt, runs_masked = true; break;
    case kExceptionContext: block = &state.exception, runs_masked = true; break;
    case kCurrentContext: block = state.current; break;
    default:
      if (const _ksq_thread* const thread = _ksq_thread_from_id(context)) block = thread->accounting;
  }
  if (!block) return false;
  masked &= !runs_masked;
  const Accounting& account = masked ? block->masked : block->cpu;
  const u64 running_since = block == state.current ? masked ? state.masked_at : state.switched_at : 0;
  *ticks = account.ticks + (running_since ? read_counter() - running_since : 0);
  *count = account.count;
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

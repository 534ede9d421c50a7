// A compact trace of threads, interrupts, exceptions and sleep, and accounts of the time that each context has used.
#pragma once
#include <span>

#include "kernel/core/trace_points.h"
#include "kernel/protocol/pulvo_words.h"

struct KSQ_dev_handle;

void KSQ_pulvo_trace_buffer_enable(u32* buffer, u32 words);
// Switches on an option of the trace. Option 0 records when interrupts are masked; all others have no effect.
void _ksq_pulvo_set_filter_flag(u32 index);

// Add data of the application to the trace. May be called in any context.
void KSQ_pulvo_trace_buffer_add_bytes(std::span<const u8> bytes);
void KSQ_pulvo_trace_buffer_add_user_string(const char* text);

// A part of the trace for forwarding: the number of words copied, and whether the buffer was full, so that earlier
// words may be missing.
struct PulvoChunk {
  u32 count;
  bool was_full;
};
PulvoChunk _ksq_pulvo_read_words(std::span<u32> words);
// The device is notified (control selector 12) each time this number of words has been written. 0: never.
void _ksq_pulvo_set_listener(KSQ_dev_handle* device, u32 flush_threshold);

// The kinds of time that the functions below can return. Their `context` is a thread's id or a PulvoContext. The time
// is counted from the first call of these functions on.
enum KSQ_pulvo_class : u32 {
  KSQ_PULVO_EXECUTION = 2,
  KSQ_PULVO_INTERRUPTS = 4,       // time with masked interrupts
  KSQ_PULVO_FAST_INTERRUPTS = 8,  // time with masked fast interrupts; not measured, always 0
};
u64 KSQ_pulvo_get_ticks(u32 which, u32 context = kCurrentContext);
u64 KSQ_pulvo_get_time(u32 which, u32 context = kCurrentContext);  // in microseconds

// Contexts to which _ksq_pulvo_transition_context() can switch. The kernel itself does not call it, but functions that
// each handle one kind of transition: those below, and those in accounts.h and kernel/core/trace_points.h.
enum PulvoContextChange : u32 {
  kToThread = 1,
  kToException = 2,
  kToInterrupt = 3,
  kToSleep = 4,
  kToLowPower = 5,
};

void _ksq_pulvo_account(bool on);

void _ksq_pulvo_transition_context_slow(u32 kind, bool count, bool is_masked);
inline void _ksq_pulvo_transition_context(u32 kind, bool count, bool is_masked) {
  if (_ksq_pulvo_active) [[unlikely]]
    _ksq_pulvo_transition_context_slow(kind, count, is_masked);
}
// These functions report frequent transitions while a trace is active. If only the time of threads and interrupts is
// counted, the functions in accounts.h are used instead. _ksq_pulvo_switched is called when another thread has become
// the current one.
void _ksq_pulvo_interrupt_began();
void _ksq_pulvo_interrupt_ended();
void _ksq_pulvo_switched(const _ksq_thread* next);

// Called when a sleep begins or ends. Adds the time of the running thread or of the sleep, respectively, to the trace.
// `now` is in ticks of the core's counter.
void _ksq_pulvo_trace_sleep(u64 now);
// Notifies the trace's listener if the ring has reached the listener's threshold. Must not be called by a thread that
// has masked interrupts.
void _ksq_pulvo_notify_listener();

// Reads the time and the count of a context, including its current period. Returns false if the context does not exist.
bool _ksq_pulvo_read_accounting(u32 context, bool masked, u64* ticks, u64* count);

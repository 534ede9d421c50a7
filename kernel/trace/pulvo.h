// A compact trace of what the core does (threads, interrupts, exceptions, sleep) and per-context time accounting.
#pragma once
#include <span>

#include "kernel/core/trace_points.h"
#include "kernel/protocol/pulvo_words.h"

struct KSQ_dev_handle;

void KSQ_pulvo_trace_buffer_enable(u32* buffer, u32 words);
void _ksq_pulvo_set_filter_flag(u32 index);  // 0: also when interrupts are masked

// What the application wants to find in the trace, from any context.
void KSQ_pulvo_trace_buffer_add_bytes(std::span<const u8> bytes);
void KSQ_pulvo_trace_buffer_add_user_string(const char* text);

// For whoever passes the trace on: the oldest words, how many there were, and whether the buffer was full, so that
// words before them may be lost.
struct PulvoPiece {
  u32 count;
  bool was_full;
};
PulvoPiece _ksq_pulvo_take(std::span<u32> words);
// The device that is told (control selector 12) each time so many words have come together. 0: never.
void _ksq_pulvo_set_listener(KSQ_dev_handle* device, u32 flush_threshold);

// Who used the time since somebody first asked: a thread by its id, or one of PulvoContext.
enum KSQ_pulvo_class : u32 {
  KSQ_PULVO_EXECUTION = 2,
  KSQ_PULVO_INTERRUPTS = 4,       // the time with interrupts masked
  KSQ_PULVO_FAST_INTERRUPTS = 8,  // always 0: nobody masks them for long
};
u64 KSQ_pulvo_get_ticks(u32 which, u32 context = kCurrentContext);
u64 KSQ_pulvo_get_time(u32 which, u32 context = kCurrentContext);  // microseconds

// What the exception entry and the platform tell the trace; kernel/core/trace_points.h has the rest.
enum PulvoTransition : u32 {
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
// The transitions that happen all the time, for a trace; accounts.h has them for mere accounts. The last one: another
// thread has become the current one.
void _ksq_pulvo_interrupt_began();
void _ksq_pulvo_interrupt_ended();
void _ksq_pulvo_switched(const _ksq_thread* next);

void _ksq_pulvo_trace_sleep(u64 now);  // its beginning or its end, as the core counts
void _ksq_pulvo_notify_listener();     // if it is time; not in a thread that has interrupts masked

// Totals with the running interval. False: there is no such context.
bool _ksq_pulvo_read_accounting(u32 context, bool masked, u64* ticks, u64* count);

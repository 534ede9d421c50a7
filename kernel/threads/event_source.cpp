#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "kernel/threads/workloop.h"

namespace {
u32 serve_queue(void* context) {
  KSQ_queue_event_source* const source = static_cast<KSQ_queue_event_source*>(context);
  if (KSQ_queue_try_remove(&source->queue, source->destination) != KSQ_ST_OK) return false;
  source->handler(source->destination, source->argument);
  return true;
}

// Marks a source as pending or not pending. Also updates the list of pending sources, which saves the workloop from
// searching all its sources.
inline void set_pending(KSQ_event_source* source, bool on) {
  const UnmeasuredInterruptGuard guard;
  if (source->pending == on) return;
  source->pending = on;
  if (!source->owner) return;
  KSQ_event_source** link = &source->owner->first_pending;
  while (*link && (*link)->order < source->order) link = &(*link)->next_pending;
  if (on) source->next_pending = *link;
  *link = on ? source : source->next_pending;
}

void signal(void* source) { ignore(_ksq_event_source_signal(static_cast<KSQ_event_source*>(source))); }
}  // namespace

void _ksq_event_source_init(KSQ_event_source* source, u32 (*action)(void*), void* context) {
  KSQ_CHECK(action != nullptr, "check != NULL");
  *source = {};
  source->enabled = true;
  source->priority = kDefaultSourcePriority;
  source->context = context;
  source->action = action;
}

KSQ_status _ksq_interrupt_event_source_init(KSQ_interrupt_event_source* source, u32 (*action)(void*),
                                            void* context) {
  if (!source || !action) return KSQ_ST_INVALID;
  _ksq_event_source_init(source, action, context);
  source->trigger = signal;
  source->argument = source;
  return KSQ_ST_OK;
}

void _ksq_timer_event_source_init(KSQ_timer_event_source* source, u32 (*action)(void*), void* context) {
  _ksq_event_source_init(source, action, context);
  source->call = {.callback = signal, .argument = static_cast<KSQ_event_source*>(source)};
}

KSQ_status _ksq_queue_event_source_init(KSQ_queue_event_source* source, u32 capacity, void* destination,
                                        void (*handler)(void*, void*), void* argument) {
  _ksq_event_source_init(source, serve_queue, source);
  source->destination = destination;
  source->handler = handler;
  source->argument = argument;
  return KSQ_queue_init(&source->queue, capacity);
}

void _ksq_event_source_set_pending(KSQ_event_source* source, bool on) { set_pending(source, on); }

KSQ_status _ksq_event_source_signal(KSQ_event_source* source) {
  if (!source->enabled) return KSQ_ST_NOT_READY;
  set_pending(source, true);
  if (KSQ_workloop* const owner = source->owner) ignore(KSQ_semaphore_signal(&owner->wakeup));
  return KSQ_ST_OK;
}

void _ksq_event_source_clear(KSQ_event_source* source) { _ksq_event_source_set_pending(source, false); }

void _ksq_event_source_set_enabled(KSQ_event_source* source, bool on) {
  source->enabled = on;
  if (on && source->pending) ignore(_ksq_event_source_signal(source));
}

bool _ksq_event_source_is_enabled(const KSQ_event_source* source) { return source->enabled; }

void _ksq_event_source_attach_timing(KSQ_event_source* source, KSQ_event_timing* timing) {
  source->timing = timing;
}

void _ksq_event_source_detach(KSQ_event_source* source) {
  if (source->owner) _ksq_workloop_remove_event_source(source->owner, source);
}

KSQ_status _ksq_timer_event_source_arm(KSQ_timer_event_source* source, u64 microseconds, bool periodic) {
  if (!source) return KSQ_ST_INVALID;
  if (periodic)
    KSQ_timer_call_every(&source->call, microseconds);
  else
    KSQ_timer_call_after(&source->call, microseconds);
  return KSQ_ST_OK;
}

void _ksq_timer_event_source_cancel(KSQ_timer_event_source* source) { KSQ_timer_cancel(&source->call); }

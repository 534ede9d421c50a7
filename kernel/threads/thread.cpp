#include "kernel/threads/thread.h"

#include <span>

#include "kernel/assert.h"
#include "kernel/image/link.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/vm.h"
#include "kernel/scheduler/scheduler.h"
#include "kernel/threads/stack_watermark.h"
#include "kernel/threads/terminator.h"
#include "kernel/threads/thread_list.h"

namespace {
constexpr u32 kLowestPriority = 1, kHighestPriority = 62;  // allowed at creation
constexpr u64 kStackAlignment = 16, kMinStackSize = 128;
constexpr u8 kDefaultThreadMode = 1;
constexpr u64 kInitialProcessorState = 4;           // EL1, thread stack pointer, interrupts enabled
constexpr u64 kFloatingPointEnabledBits = 3 << 20;  // floating-point instructions do not trap

struct Stack {
  u64 base, size;
  void* memory = nullptr;  // whole pages from the heap, or null
  u64 guarded = 0;         // address at which the stack is mapped between guard pages; 0: no guard pages
};

struct Thread : _ksq_thread {
  ThreadFrame registers;
  Stack stack;
};

Thread* allocate_thread(const char* name, u8 priority) {
  Thread* const thread = static_cast<Thread*>(calloc(1, sizeof(Thread)));
  if (!thread) return nullptr;
  thread->name = name;
  thread->priority = thread->base_priority = priority;
  thread->mode = kDefaultThreadMode;
  thread->nub.thread = thread;
  thread->values[0] = thread->inline_values;
  thread->context = &thread->registers;
  thread->accounting = _ksq_pulvo_thread_init();
  return thread;
}

bool is_valid_stack(void* base, u64 size) {
  // Size 0: the running start-up context itself becomes the new thread, and keeps its stack.
  if (size == 0) return _ksq_current_threads[0] == KSQ_THREAD_INIT_THREAD;
  return (reinterpret_cast<u64>(base) | size) % kStackAlignment == 0;
}

Stack boot_stack() {
  const u64 base = link_symbol_value(__ksq_init_stack);
  _ksq_stack_fill(base, kStackAlignment);  // only its lowest bytes, since this stack is already in use
  return {base, link_symbol_value(__ksq_crt_init_stack_len)};
}

// Maps the stack between guard pages, if possible, so that an overflow faults. If the stack does not fill whole pages,
// the unused bytes are below it. Returns a base of 0 if there is no memory.
Stack prepare_stack(void* provided, u64 size) {
  KSQ_ASSERT(size > kMinStackSize, "stack_size > 128", size, kMinStackSize);
  const u64 allocated = provided ? size : round_up(size, kPageSize);
  void* const memory = provided ? provided : _ksq_allocate_pages(allocated);
  if (!memory) return {0, size};
  const u64 start = reinterpret_cast<u64>(memory);
  const u64 mapped = _ksq_stack_guard_remap(start, allocated);
  const bool is_guarded = mapped != start;
  const u64 base = mapped + allocated - size;
  _ksq_stack_fill(base, size);
  return {base, size, provided ? nullptr : memory, is_guarded ? mapped : 0};
}

void run_thread(void* argument, void (*entry)(void*)) {
  entry(argument);
  ignore(_ksq_thread_terminate_self());
  KSQ_abort("ThEx:%u", KSQ_thread_get_current_id());
}

void prepare_registers(_ksq_thread_context& registers, const Stack& stack, void (*entry)(void*),
                       void* argument) {
  registers.x[0] = reinterpret_cast<u64>(argument);
  registers.x[1] = reinterpret_cast<u64>(entry);
  registers.x[29] = kEndOfCallChain;
  registers.sp = stack.base + stack.size;
  registers.pc = reinterpret_cast<u64>(&run_thread);
  registers.status = kInitialProcessorState;
  registers.access = kFloatingPointEnabledBits;
}

void start(_ksq_thread* thread) {
  const UnmeasuredInterruptGuard guard;
  if (_ksq_thread_unblock(thread)) preempt(thread, guard);
}

// Sets an attribute of a new thread that cannot be changed later. Returns false if there is no such attribute.
bool set_thread_attribute(_ksq_thread* thread, u32 attribute, u64 value) {
  switch (attribute) {
    case KSQ_THREAD_MODE: thread->mode = static_cast<u8>(value); return true;
    case KSQ_THREAD_EXIT_CALLBACK: {
      const auto* const callback = reinterpret_cast<const KSQ_thread_exit_callback*>(value);
      thread->exit_callback = callback->function;
      thread->exit_argument = callback->argument;
      return true;
    }
    case KSQ_THREAD_SCHEDULING:
    case KSQ_THREAD_CORE: return true;  // ignored: there is one policy and one core
    default: return false;
  }
}

// Turns the calling start-up context into the given thread.
void adopt_start_up_context(_ksq_thread* thread) {
  const UnmeasuredInterruptGuard guard;
  _ksq_thread_unblock(thread);
  _ksq_current_threads[0] = thread;
  _ksq_arch_set_context(thread->context);
  _ksq_pulvo_start_up_adopted();
  _ksq_scheduler.hold = Scheduler::none;
  reschedule(guard);
}
}  // namespace

_ksq_thread* KSQ_thread_create(const char* name, void (*entry)(void*), void* argument, void* stack_base,
                               u64 stack_size, u32 priority) {
  return KSQ_thread_create_with_attributes(name, entry, argument, stack_base, stack_size, priority, 0,
                                           nullptr, nullptr);
}

_ksq_thread* KSQ_thread_create_with_attributes(const char* name, void (*entry)(void*), void* argument,
                                               void* stack_base, u64 stack_size, u32 priority, u32 count,
                                               const u32* attributes, const u64* values) {
  const bool adopts = stack_size == 0;
  KSQ_ASSERT(entry || adopts, "entrypoint != NULL");
  if (priority < kLowestPriority || priority > kHighestPriority || !is_valid_stack(stack_base, stack_size))
    return KSQ_THREAD_NONE;

  Thread* const thread = allocate_thread(name, static_cast<u8>(priority));
  if (!thread) return KSQ_THREAD_NONE;
  const Stack stack = adopts ? boot_stack() : prepare_stack(stack_base, stack_size);
  thread->stack_base = stack.base;
  thread->stack_size = stack.size;
  thread->stack = stack;
  if (stack.memory) thread->flags = kKernelAllocatedStackFlag;
  prepare_registers(thread->registers, stack, entry, argument);

  bool is_complete = stack.base;
  for (u32 i = 0; i < count; ++i) is_complete &= set_thread_attribute(thread, attributes[i], values[i]);
  if (!is_complete || _ksq_thread_enlist(thread) != KSQ_ST_OK) {
    _ksq_thread_free(thread);
    return KSQ_THREAD_NONE;
  }
  _ksq_threads_add_crash_section();
  if (adopts)
    adopt_start_up_context(thread);
  else
    start(thread);
  return thread;
}

void _ksq_thread_free(_ksq_thread* thread) {
  const Stack& stack = static_cast<const Thread*>(thread)->stack;
  if (stack.guarded) _ksq_stack_guard_release(stack.guarded, round_up(stack.size, kPageSize));
  free(stack.memory);
  for (u64* const block : std::span(thread->values).subspan(1)) free(block);
  _ksq_pulvo_thread_ended(thread->accounting);
  free(thread->accounting);
  free(thread);
}

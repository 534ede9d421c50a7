#include "kernel/native/processor.h"

#include <sanitizer/common_interface_defs.h>
#include <ucontext.h>

#include <cstdio>
#include <cstdlib>
#include <map>
#include <memory>
#include <utility>

#include "kernel/crash.h"
#include "kernel/image/link.h"
#include "kernel/native/hooks.h"
#include "kernel/native/interrupts.h"
#include "kernel/native/timers.h"
#include "kernel/scheduler/scheduler.h"
#include "kernel/threads/terminator.h"

namespace {
[[noreturn]] void fail(const char* reason) {
  std::fprintf(stderr, "%s\n", reason);
  std::abort();
}

// The execution context of a thread. Its stack replaces the one from the kernel.
struct Fiber {
  static constexpr std::size_t kStackSize = 256 << 10;

  ucontext_t context{};
  std::unique_ptr<char[]> stack;
  const void* bottom = nullptr;
  std::size_t size = 0;
};
std::map<const ThreadFrame*, Fiber> fibers;
ThreadFrame* running;
Fiber* last;  // the previously running context

void begin() {
  __sanitizer_finish_switch_fiber(nullptr, &last->bottom, &last->size);
  native_interrupts_enabled = true;
  const _ksq_thread_context& registers = *_ksq_current_threads[0]->context;
  try {
    reinterpret_cast<void (*)(u64, u64)>(u64{registers.pc})(registers.x[0], registers.x[1]);
  } catch (const std::exception& stop) {
    fail(stop.what());
  }
}

Fiber& fiber_of(const ThreadFrame* thread) {
  Fiber& fiber = fibers[thread];
  if (fiber.bottom) return fiber;
  fiber.stack = std::make_unique_for_overwrite<char[]>(Fiber::kStackSize);
  fiber.bottom = fiber.stack.get();
  fiber.size = Fiber::kStackSize;
  getcontext(&fiber.context);
  fiber.context.uc_stack = {.ss_sp = fiber.stack.get(), .ss_flags = 0, .ss_size = Fiber::kStackSize};
  makecontext(&fiber.context, begin, 0);
  return fiber;
}

void switch_if_pending() {
  if (_ksq_scheduler.hold == Scheduler::none && std::exchange(_ksq_scheduler.switch_pending, false))
    switch_to(_ksq_scheduler_choose(_ksq_current_threads[0]), _ksq_get_masks());
}

bool await_timer_call() {
  if (!native_is_timer_pending()) return false;
  native_run_handler(native_expire_next_timer_call);
  return true;
}

void idle() {
  if (!(native_await_interrupt ? native_await_interrupt : await_timer_call)())
    fail("all threads wait for ever");
}
}  // namespace

void (*_ksq_platform_wait_for_interrupt)() = idle;

void native_run_as_interrupt(const std::function<void()>& handler) {
  if (!native_interrupts_enabled) fail("an interrupt while they are masked");
  native_run_handler(handler);
}

void _ksq_arch_set_context(ThreadFrame* context) { running = context; }

void _ksq_arch_switch_to(ThreadFrame* next, u64 masks) {
  ThreadFrame* const self = std::exchange(running, next);
  if (next == self) return _ksq_restore_masks(masks);
  Fiber& to = fiber_of(next);
  last = &fibers[self];
  void* shadow;
  __sanitizer_start_switch_fiber(&shadow, to.bottom, to.size);
  swapcontext(&last->context, &to.context);
  __sanitizer_finish_switch_fiber(shadow, &last->bottom, &last->size);
  _ksq_restore_masks(masks);
}

char __ksq_init_stack[16], __ksq_crt_init_stack_len[1];

KSQ_status KSQ_crashlog_register_handler(u32, u32, KSQ_crashlog_writer, void*) { return KSQ_ST_OK; }
void _ksq_crashlog_truncated() {}

void native_start_threads() {
  if (_ksq_current_threads[0] != KSQ_THREAD_INIT_THREAD) return;
  _ksq_thread* const test = KSQ_thread_create("test", nullptr, nullptr, nullptr, 0, kTestThreadPriority);
  if (!test || KSQ_terminator_thread_init() != KSQ_ST_OK) fail("no threads");
  native_after_handler = switch_if_pending;
  _ksq_thread_reclaim_hook = [](_ksq_thread* thread) { fibers.erase(thread->context); };
}

_ksq_thread* native_start_thread(u32 priority, std::function<void()> body) {
  using Body = std::function<void()>;
  const auto run = [](void* argument) { (*std::unique_ptr<Body>(static_cast<Body*>(argument)))(); };
  _ksq_thread* const thread =
      KSQ_thread_create("native", run, new Body(std::move(body)), nullptr, 256, priority);
  if (!thread) fail("no thread");
  return thread;
}

// Makes one of the mistakes for which the kernel stops an image.
#include <cstring>
#include <functional>
#include <iterator>
#include <vector>

#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/host/crashlog.h"
#include "kernel/image/table.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"
#include "kernel/platform/platform.h"
#include "kernel/scheduler/spinlock.h"
#include "kernel/threads/c11.h"
#include "kernel/threads/queue.h"
#include "kernel/threads/stack_watermark.h"
#include "kernel/threads/thread.h"
#include "kernel/threads/workloop.h"
#include "kernel/time/armv8_decrementer.h"
#include "tests/probe.h"
#include "tests/stops/words.h"

alignas(16) u8 crash_log[8192];
// The thread that makes the mistake has a small stack. Writing the crash log must not overwrite the memory below it.
alignas(16) u8 below_stack[1024 + 768];

// Hides a value from the optimizer.
template <typename Value>
Value unknown(Value value) {
  asm volatile("" : "+r"(value)::"memory");
  return value;
}

// Outside the unnamed namespace below. There, the compiler would see that only one class implements the function, and
// could call that implementation instead of the pure virtual function.
struct Abstract {
  Abstract() { unknown(this)->implementation(); }
  virtual void implementation() = 0;
};
struct Concrete : Abstract {
  void implementation() override {}
};

TABLE_RECORD(_ksq_threads) const _ksq_static_thread declared{"", [](void*) {}, nullptr, nullptr, 2048, 0};

namespace {
enum Context { in_thread, in_handler, during_start };

struct Mistake {
  void (*make)();
  const char* debug;              // beginning of the crash log; for an assertion "file: condition, values"
  const char* release = nullptr;  // null: the release configuration does not check this
  Context context = in_thread;
};

void do_nothing(void*) {}
void start_thread(void (*entry)(void*), u32 priority) {
  KSQ_thread_create("helper", entry, nullptr, nullptr, 2048, priority);
}

_ksq_semaphore semaphore;
void wait(void*) { ignore(KSQ_semaphore_wait(&semaphore)); }

KSQ_workloop workloop;
void end_wait_for_gate() {
  const GateGuard gate(workloop);
  _ksq_thread* const waiting = KSQ_thread_create(
      "", [](void*) { _ksq_workloop_gate_enter(&workloop); }, nullptr, nullptr, 2048, 20);
  ignore(KSQ_thread_set_attribute(waiting, KSQ_THREAD_STATE, KSQ_THRSTATE_RUNNABLE));
}

KSQ_mc_cookie local_memory() {
  KSQ_mc_cookie cookie;
  ignore(KSQ_mc_register_local(malloc(4096), 4096, &cookie, KSQ_MC_CACHED));
  return cookie;
}

// Blocks of this size do not fit into the gaps of freed blocks. Each is therefore placed directly below the previous
// one, which write_into_free_block() relies on.
constexpr u64 kLargeBlock = 1000;
void free_twice() {
  void* const block = unknown(malloc(kLargeBlock));
  free(block);
  free(unknown(block));
}
// Writes to the end of a free block, where its size is stored.
void write_into_free_block() {
  auto* const last = static_cast<u64*>(unknown(malloc(kLargeBlock)));
  void* const middle = unknown(malloc(kLargeBlock));
  void* const first = unknown(malloc(kLargeBlock));
  free(middle);
  last[-2] = 5;
  free(first);
}

struct Large {
  u8 bytes[1 << 30];
};

constexpr Mistake kMistakes[] = {
    // Mistakes with interrupt lines and devices
    {[] { KSQ_interrupt_attach(0x2'0000, do_nothing, nullptr); }, "enable: status == KSQ_ST_OK", ""},
    {[] {
       KSQ_dev_handle device;
       ignore(_ksq_dev_control(&device, KSQ_DEV_INIT));
     },
     "KSQ_device_methods: _fn != 0", ""},

    // Mistakes with memory mappings
    {[] {
       for (;;) _ksq_mmu_alloc_table();
     },
     "MMU out of tables: 72,72,0", "MMU out of tables: 72,72,0"},
    {[] { _ksq_vm_map_in_region(KSQ_VM_STATIC_6, chip::kRamAddress, 4096, kDataMappingFlags); },
     "vm_common: region->size != 0", ""},
    {[] { _ksq_mc_get_vaddr(KSQ_MC_INVALID_COOKIE); }, "mc: KSQ_MC_INVALID_COOKIE != cookie", ""},
    {[] {
       void* address;
       KSQ_mc_cookie cookie;
       ignore(KSQ_mc_register_remote(chip::kRamAddress, 4096, &address, &cookie, 0));
     },
     "mc: KSQ_arch_in_thread_context()", "", in_handler},
    {[] { ignore(KSQ_mc_assume_subrange(local_memory(), 8192, 0)); },
     "mc: base <= ((uintptr_t)mapping->vaddr + mapping->psize)", ""},
    {[] { ignore(KSQ_mc_release_subrange(local_memory(), 2048, 4096)); },
     "mc: (base + size) <= ((uintptr_t)mapping->vaddr + mapping->psize)", ""},
    {[] {
       for (;;) _ksq_mc_transient_end();
     },
     "Unbalanced transients", "Unbalanced transients"},

    // Mistakes with the heap
    {[] { ignore(_ksq_heap_add_physical_pool(chip::kRamAddress, 64 << 20)); }, "malloc: heap != NULL", ""},
    {[] { free(unknown(malloc(8))); }, "threading: KSQ_arch_in_thread_context()", "ThLock:0x", in_handler},
    {[] {
       const InterruptGuard off;
       free(unknown(malloc(8)));
     },
     "ThIntr:2,1,0,1"},
    {free_twice, "heap: not header->getNext()->isPreviousFree()", "!Heapblk:0x"},
    {[] { free(static_cast<u8*>(unknown(malloc(8))) + 4); }, "heap: isAligned(block)", "!Heapblk:0x"},
    {write_into_free_block, "!Heapblk:0x", "!Heapblk:0x"},
    {[] { delete unknown(new Large); }, "CXXnew:1073741824", "CXXnew:1073741824"},
    {[] { delete[] unknown(new u8[1 << 30]); }, "CXXnew[]:1073741824", "CXXnew[]:1073741824"},
    {[] { Concrete(); }, "CXXPureVirt", "CXXPureVirt"},
    {[] { std::function<void()>()(); }, "CXXEmptyFunction", "CXXEmptyFunction"},
    {[] { std::vector<u8>(unknown(1)).at(unknown(1)) = 0; }, "CXXRange:vector", "CXXRange:vector"},

    // Mistakes with threads
    {[] { KSQ_thread_create("", nullptr, nullptr, nullptr, 2048, 20); }, "thread: entrypoint != NULL"},
    {[] { KSQ_thread_create("", do_nothing, nullptr, nullptr, 80, 20); }, "thread: stack_size > 128, 50, 80"},
    {[] { ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_MODE, 1)); },
     "thread_attributes: thread != KSQ_THREAD_INIT_THREAD", nullptr, during_start},
    {[] { ignore(_ksq_thread_wakeup_all(nullptr)); }, "events: wait_obj != 0"},
    {[] { wait(nullptr); }, "ThIntr:4294967295,1,0,1", "ThIntr:4294967295,1,0,1", during_start},
    {[] {
       const InterruptGuard off;
       KSQ_scheduler_pause(10);
     },
     "ThIntr:2,1,0,1", "ThIntr:2,1,0,1"},
    {[] {
       const PreemptionGuard guard;
       KSQ_scheduler_pause(10);
     },
     "ThIntr:2,0,1,1", "ThIntr:2,0,1,1"},
    {[] {
       start_thread(wait, 20);
       const InterruptGuard off;
       ignore(KSQ_semaphore_signal(&semaphore));
     },
     "ThIntr:2,1,0,0", "ThIntr:2,1,0,0"},
    {[] { wait(nullptr); }, "ThIntr:1,1,0,1", "ThIntr:1,1,0,1", in_handler},
    {[] { start_thread(do_nothing, 20); }, "thread_terminator: KSQ_ST_OK == st, 80000007, 0", "ThEx:3"},
    {_ksq_scheduler_init, "static_threads: thread != KSQ_THREAD_NONE", ""},
    {[] {
       _ksq_lock lock;
       ignore(KSQ_lock_lock(&lock));
       _ksq_lock_destroy(&lock);
     },
     "threading: *lock == _KSQ_LOCK_NOT_HELD_UNCONTENDED(*lock)"},

    // Mistakes with semaphores, queues and locks
    {[] {
       ignore(KSQ_semaphore_init(&semaphore));
       ignore(KSQ_semaphore_init(&semaphore));
     },
     "semaphore_registry: KSQ_ST_NOT_FOUND == result"},
    {[] {
       start_thread(wait, 20);
       ignore(_ksq_semaphore_destroy(&semaphore));
     },
     "semaphore: 0 == _ksq_semaphore_value_get_waiter(value)"},
    {[] {
       _ksq_queue queue;
       ignore(KSQ_queue_init(&queue, 0));
     },
     "fifo: capacity > 0"},
    {[] { ignore(_ksq_workloop_sleep(&workloop, &workloop)); }, "workloop: KSQ_workloop_in_gate(workloop)"},
    {end_wait_for_gate, "workloop: status == KSQ_ST_OK || status == KSQ_ST_ALREADY_OWNED, 80020011, 0", ""},
    {[] {
       KSQ_event_source source;
       _ksq_event_source_init(&source, nullptr, nullptr);
     },
     "event_source: check != NULL", ""},

    // Mistakes with time sources
    {[] { ignore(KSQ_dev_decrementer.control(KSQ_DECREMENTER_SET_FREQUENCY, 0, nullptr)); },
     "armv8_decrementer: freq"},
    {[] {
       Decrementer decrementer(0);
       decrementer.arm(1);
     },
     "armv8_decrementer: instance->frequency != 0"},

    // Other mistakes
    {[] {
       _ksq_spinlock lock;
       _ksq_spinlock_unlock(&lock);
     },
     "SpUlck!Own", "SpUlck!Own"},
    {[] { _ksq_stack_fill(0, 12); }, "stack_watermark: stack_size == 0"},
    {[] {
       mtx_t mutex;
       mtx_init(&mutex, mtx_timed);
     },
     "thread_mutex: (type & mtx_timed) == 0", ""},
    {[] {
       mtx_t mutex;
       mtx_init(&mutex, mtx_recursive);
     },
     "thread_mutex: (type == mtx_plain) || (type == (mtx_plain | mtx_recursive)) || (type == (mtx_timed)) || "
     "(type == (mtx_timed | mtx_recursive))",
     ""},
    {[] {
       mtx_t mutex;
       mtx_init(&mutex, mtx_plain | mtx_recursive);
       for (;;) mtx_lock(&mutex);
     },
     "thread_mutex: mtx->recursion < 1000000"},
    {[] { cnd_init(nullptr); }, "thread_cond: cond != NULL"},
    {[] { call_once(nullptr, [] {}); }, "thread_mutex: flag != NULL"},
};

void run_in_handler(void* function) {
  static _ksq_timer_call call{.callback = [](void* called) { reinterpret_cast<void (*)()>(called)(); }};
  call.argument = function;
  KSQ_timer_call_after(&call, 10);
}
void run_in_thread(void* function) {
  KSQ_thread_create(
      "small", [](void* called) { reinterpret_cast<void (*)()>(called)(); }, function, below_stack + 1024,
      sizeof below_stack - 1024, 16);
}

void make(const Mistake& mistake) {
  if (mistake.context == during_start) return mistake.make();
  if (KSQ_dev_platform.start() != KSQ_ST_OK) return;
  ignore(_ksq_crashlog_set_buffer(crash_log, sizeof crash_log));
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  void* const function = reinterpret_cast<void*>(mistake.make);
  if (mistake.context == in_handler)
    run_in_handler(function);
  else
    run_in_thread(function);
}
}  // namespace

int main() {
  const u64 number = scenario();
  if (number == std::size(kMistakes)) return report(kNoMore), 0;
  const Mistake& mistake = kMistakes[number];
  const char* const expected = kDebug ? mistake.debug : mistake.release;
  report(expected ? kExpected : kIgnored, reinterpret_cast<u64>(expected));
  if (!expected) return 0;

  KSQ_crashlog_init();
  ignore(_ksq_crashlog_set_buffer(crash_log, sizeof crash_log));
  make(mistake);
  for (;;) asm volatile("wfi");
}

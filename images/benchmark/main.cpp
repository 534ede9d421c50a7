// Counts the instructions of kernel operations, first without and then with time accounting.
#include <array>
#include <utility>
#include <vector>

#include "images/benchmark/protocol.h"
#include "images/benchmark/stopwatch.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/syslog.h"
#include "kernel/memory/malloc.h"
#include "kernel/platform/devices.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/power/power.h"
#include "kernel/threads/queue.h"
#include "kernel/threads/workloop.h"
#include "kernel/trace/pulvo.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 8, 0, "management-ep"},
    {KSQ_EP_CRASHLOG, 8, 0, "crashlog-ep"},
    {KSQ_EP_SYSLOG, 129, 0, "syslog-ep"},
    {KSQ_EP_KDEBUG, 64, 0, "kdebug-ep"},
    {KSQ_EP_REPORT, 8, 0, "report-ep"},
    {kBenchmarkEndpoint, 8, 0, "benchmark-ep"},
    {},
};

namespace {
constexpr u32 kMainPriority = 15, kHigherPriority = 20;
constexpr u64 kStackSize = 2048;

const Stopwatch* stopwatch;

_ksq_thread* create(const char* name, void (*entry)(void*), u32 priority) {
  _ksq_thread* const thread = KSQ_thread_create(name, entry, nullptr, nullptr, kStackSize, priority);
  if (!thread) KSQ_abort("no thread %s", name);
  return thread;
}

_ksq_semaphore semaphore, wake_up;
_ksq_queue queue;
_ksq_lock lock;
_ksq_timer_call call;
char event;
KSQ_workloop workloop;
KSQ_event_source source;

void signal() { ignore(KSQ_semaphore_signal(&semaphore)); }
void take() { ignore(KSQ_semaphore_wait(&semaphore)); }
void acquire_lock() { ignore(KSQ_lock_lock(&lock)); }
void release_lock() { ignore(KSQ_lock_unlock(&lock)); }
void arm() { KSQ_timer_call_after(&call, 1'000'000); }
void cancel() { KSQ_timer_cancel(&call); }

void measure_uncontended_kernel_calls() {
  stopwatch->measure("signal a semaphore that nobody waits on", signal, take);
  signal();
  stopwatch->measure("take a signalled semaphore", take, signal);
  take();
  stopwatch->measure("lock a free kernel lock", acquire_lock, release_lock);
  acquire_lock();
  stopwatch->measure("unlock it", release_lock, acquire_lock);
  release_lock();
  stopwatch->measure("arm a timer call", arm, cancel);
  arm();
  stopwatch->measure("cancel it", cancel, arm);
  cancel();
}

// Two threads alternate: each thread ends the measured round that the other thread has started.
void count_switches_at_equal_priority() {
  stopwatch->measure("save a thread's registers and restore them", [] {
    const UnmeasuredInterruptGuard guard;
    _ksq_arch_switch_to(_ksq_current_threads[0]->context, _ksq_get_masks());
  });
  _ksq_thread* const equal = create(
      "equal",
      [](void*) {
        const Stopwatch::Controls controls = stopwatch->controls();
        for (;;) {
          KSQ_thread_yield();
          controls.stop();
          controls.start();
        }
      },
      kMainPriority);
  KSQ_thread_yield();
  stopwatch->name("yield to a thread of the same priority");
  const Stopwatch::Controls controls = stopwatch->controls();
  for (u32 i = 0; i < Stopwatch::kRoundCount / 2; ++i) {
    controls.start();
    KSQ_thread_yield();
    controls.stop();
  }
  ignore(KSQ_thread_set_attribute(equal, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED));
}

void count_wake_ups() {
  stopwatch->measure("wake a higher thread with a semaphore, until it waits again",
                     [] { ignore(KSQ_semaphore_signal(&wake_up)); });

  stopwatch->measure("the same with an event", [] { ignore(_ksq_thread_wakeup_all(&event)); });
  stopwatch->measure("run an event source's action on a higher workloop",
                     [] { ignore(_ksq_event_source_signal(&source)); });

  const u64 entry = 1;
  stopwatch->measure_until_stopped("a queue's entry reaches the higher thread that waits for it",
                                   [&] { ignore(KSQ_queue_add(&queue, &entry)); });
}

class AllocatedBlocks {
 public:
  AllocatedBlocks() {
    for (u32 i = 0; i < blocks_.size(); ++i) blocks_[i] = malloc(16 + i * 7 % 200);
  }
  ~AllocatedBlocks() {
    for (void* const block : blocks_) free(block);
  }
  void free_every_second_block() {
    for (u32 i = 0; i < blocks_.size(); i += 2) free(std::exchange(blocks_[i], nullptr));
  }
  void replace_random_block() {
    void*& block = blocks_[2 * (random() % (blocks_.size() / 2)) + 1];
    free(block);
    block = malloc(16 + random() % 200);
  }

 private:
  u32 random() {
    random_ = random_ * 1664525 + 1013904223;
    return random_ >> 8;
  }

  u32 random_ = 1;
  std::array<void*, 100> blocks_;
};

void count_allocations() {
  void* block;
  const auto allocate = [&] { block = malloc(64); };
  const auto release = [&] { free(block); };
  const auto count = [&](const char* allocation, auto meanwhile) {
    stopwatch->measure(allocation, allocate, [&] {
      release();
      meanwhile();
    });
    allocate();
    stopwatch->measure("free them", release, [&] {
      meanwhile();
      allocate();
      meanwhile();
    });
    release();
  };

  // Fills the gaps that earlier measurements have left in the heap, so that the following blocks are cut off the large
  // free block. An allocation takes almost twice as long if it shrinks a free block so much that the block has to move
  // in the list of free blocks. In a heap as large as this image's, this is rare.
  std::vector<void*> fillers(1000);
  for (void*& filler : fillers) filler = malloc(64);
  AllocatedBlocks blocks;
  count("allocate 64 bytes behind 100 blocks", [] {});
  blocks.free_every_second_block();
  count("allocate 64 bytes among 50 blocks", [] {});
  count("allocate 64 bytes while 50 blocks come and go", [&] { blocks.replace_random_block(); });
  for (void* const filler : fillers) free(filler);
}

// An interrupt that software can raise, but that is handled like a device's interrupt.
constexpr u32 kInterruptLine = 0x1'0010;
void count_interrupts() {
  const u64 raise = KSQ_dev_wrapper_icu.base + 0x900;
  constexpr u32 kBit = 1u << (kInterruptLine & 31);
  stopwatch->measure_until_stopped("an interrupt wakes a higher thread",
                                   [=] { write_register32(raise, kBit); });
}

void count_messages() {
  constexpr _ksq_endpoint_handle endpoint =
      KSQ_EP_KDEBUG;  // the host ignores these messages if it has not requested them
  stopwatch->measure("send a message to the host", [] { ignore(KSQ_mbi_endpoint_send_msg(endpoint, 0, 0)); });
  const auto log = [] {
    ignore(KSQ_syslog(kKernelLogLevel, __FILE__, __LINE__, "%u of %u buffers are in use", 3, 16));
  };
  const auto let_host_read = [] { KSQ_scheduler_pause(20); };
  stopwatch->measure("log a line with two numbers", log, let_host_read);
}

// The only measurement in which the image becomes idle. Each round lasts from one wake-up of this thread to the next,
// and so contains one idle period.
void measure_idling() {
  static _ksq_semaphore tick;
  static _ksq_timer_call timer{.callback = [](void*) { ignore(KSQ_semaphore_signal(&tick)); }};
  _ksq_power_hold_update(false);
  KSQ_timer_call_every(&timer, 100);
  ignore(KSQ_semaphore_wait(&tick));
  stopwatch->measure("an interrupt wakes the idle core, a thread runs, the core idles again",
                     [] { ignore(KSQ_semaphore_wait(&tick)); });
  KSQ_timer_cancel(&timer);
  _ksq_power_hold_update(true);
}

void create_higher_priority_threads() {
  create(
      "woken",
      [](void*) {
        for (;;) ignore(KSQ_semaphore_wait(&wake_up));
      },
      kHigherPriority);
  create(
      "sleeper",
      [](void*) {
        for (;;) {
          ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_WAIT_OBJECT, reinterpret_cast<u64>(&event)));
          ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_BLOCKED));
        }
      },
      kHigherPriority);
  ignore(KSQ_workloop_create(&workloop, "workloop", nullptr, kStackSize, kHigherPriority));
  _ksq_event_source_init(
      &source, [](void*) -> u32 { return 0; }, nullptr);
  ignore(_ksq_workloop_add_event_source(&workloop, &source));
  create(
      "receiver",
      [](void*) {
        const Stopwatch::Controls controls = stopwatch->controls();
        for (u64 entry;;) {
          ignore(KSQ_queue_remove(&queue, &entry));
          controls.stop();
        }
      },
      kHigherPriority);
  static _ksq_semaphore interrupted;
  create(
      "interrupted",
      [](void*) {
        const Stopwatch::Controls controls = stopwatch->controls();
        for (;;) {
          ignore(KSQ_semaphore_wait(&interrupted));
          controls.stop();
        }
      },
      kHigherPriority);
  ignore(KSQ_dev_wrapper_icu.configure(kInterruptLine, InterruptController::kSoftwareRaisedFlag));
  KSQ_interrupt_attach(
      kInterruptLine, [](void*) { ignore(KSQ_semaphore_signal(&interrupted)); }, nullptr);
  ignore(KSQ_interrupt_enable(kInterruptLine));
}

void run_all_benchmarks() {
  measure_uncontended_kernel_calls();
  count_switches_at_equal_priority();
  count_wake_ups();
  count_interrupts();
  count_messages();
  count_allocations();
  measure_idling();
}
}  // namespace

int main() {
  if (KSQ_dev_platform.start() != KSQ_ST_OK || KSQ_queue_init(&queue, 8) != KSQ_ST_OK) return 1;
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, kMainPriority);
  const Stopwatch watch;
  stopwatch = &watch;
  create_higher_priority_threads();
  if (_ksq_power_start(kStackSize) != KSQ_ST_OK) return 1;
  for (u64 word;;) {
    if (KSQ_mbi_endpoint_receive_msg(kBenchmarkEndpoint, &word, KSQ_WAIT_FOREVER) != KSQ_ST_OK) continue;
    KSQ_scheduler_pause(1000);  // the first pause also sets up the timer
    _ksq_pulvo_account(false);
    run_all_benchmarks();
    stopwatch->name("With time accounting");
    _ksq_pulvo_account(true);
    run_all_benchmarks();
    ignore(KSQ_mbi_endpoint_send_msg(kBenchmarkEndpoint, word, KSQ_WAIT_FOREVER));
  }
}

// Uses the C11-style synchronisation functions and checks the results in each thread.
#include "kernel/core/interrupts.h"
#include "kernel/threads/c11.h"
#include "kernel/threads/thread.h"
#include "tests/memory/checks.h"

namespace {
constexpr u32 kMain = 15, kHigher = 20, kHighest = 25;

// The new thread has a higher priority than its creator, so it runs immediately, until it blocks.
void start_thread(void (*entry)(void*), u32 priority = kHigher, void* argument = nullptr) {
  check(KSQ_thread_create("helper", entry, argument, nullptr, 2048, priority));
}
[[noreturn]] void stay_suspended() {
  for (;;) ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED));
}

mtx_t mutex;
int step = 0;

void use_mutexes() {
  check(mtx_init(&mutex, mtx_plain | mtx_recursive) == thrd_success);
  for (int i = 0; i < 3; ++i) check(mtx_lock(&mutex) == thrd_success);
  start_thread([](void*) {
    check(mtx_unlock(&mutex) == thrd_error);
    step = 1;
    check(mtx_lock(&mutex) == thrd_success);
    step = 2;
    check(mtx_unlock(&mutex) == thrd_success);
    stay_suspended();
  });
  for (int i = 0; i < 3; ++i) {
    check(step == 1);
    check(mtx_unlock(&mutex) == thrd_success);
  }
  check(step == 2);
  check(mtx_unlock(&mutex) == thrd_error);

  check(mtx_init(&mutex, mtx_plain) == thrd_success);
  check(mtx_lock(&mutex) == thrd_success);
  check(mtx_lock(&mutex) == thrd_error);
  check(mtx_unlock(&mutex) == thrd_success);
}

cnd_t condition;
u32 woken[4], woken_count = 0;

void use_conditions() {
  check(cnd_init(&condition) == thrd_success);
  check(mtx_init(&mutex, mtx_plain | mtx_recursive) == thrd_success);
  check(cnd_wait(&condition, &mutex) == thrd_error);
  for (u64 priority : {u64{kHigher}, u64{kHighest}, u64{kHigher} + 1})
    start_thread(
        [](void* number) {
          mtx_lock(&mutex);
          mtx_lock(&mutex);
          check(cnd_wait(&condition, &mutex) == thrd_success);
          woken[woken_count++] = static_cast<u32>(reinterpret_cast<u64>(number));
          check(mtx_unlock(&mutex) == thrd_success);
          check(mtx_is_owner(&mutex));
          check(mtx_unlock(&mutex) == thrd_success);
          stay_suspended();
        },
        static_cast<u32>(priority), reinterpret_cast<void*>(priority));
  check(woken_count == 0);
  cnd_signal(&condition);
  check(woken_count == 1 && woken[0] == kHighest);
  cnd_broadcast(&condition);
  check(woken_count == 3);
  cnd_signal(&condition);  // no thread waits
  cnd_destroy(&condition);
}

once_flag flag;
int calls = 0, callers_done = 0;

void call() {
  call_once(&flag, [] {
    ++calls;
    // A thread that calls call_once() in the meantime waits until the first call has returned.
    if (calls == 1)
      start_thread([](void*) {
        call();
        ++callers_done;
        stay_suspended();
      });
    check(callers_done == 0);
  });
}

void use_once() {
  call();
  call();
  check(calls == 1 && callers_done == 1);
}

void* as_value(u64 value) { return reinterpret_cast<void*>(value); }

void use_thread_storage() {
  static tss_t keys[16];
  tss_t too_many;
  check(tss_set(0, as_value(1)) == KSQ_ST_NO_KEY);
  for (tss_t& key : keys) check(tss_create(&key) == thrd_success);
  check(tss_create(&too_many) == thrd_error);
  check(tss_set(16, as_value(1)) == KSQ_ST_NO_KEY);

  for (const tss_t key : keys) check(tss_set(key, as_value(100 + key)) == KSQ_ST_OK);
  start_thread([](void*) {
    for (const tss_t key : keys) {
      check(!tss_get(key));
      check(tss_set(key, as_value(200 + key)) == KSQ_ST_OK);
    }
    stay_suspended();
  });
  for (const tss_t key : keys) check(tss_get(key) == as_value(100 + key));
}
}  // namespace

int main() {
  check(KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, kMain));
  KSQ_enable_all_interrupts();
  switch (scenario<Scenario>()) {
    case Scenario::mutexes: use_mutexes(); break;
    case Scenario::conditions: use_conditions(); break;
    case Scenario::once: use_once(); break;
    case Scenario::thread_storage: use_thread_storage(); break;
    default: break;
  }
  report(kDone);
  for (;;) asm volatile("wfi");
}

// A worker thread for slow operations. Any thread can add actions, which the worker runs one after the other.
//
//   const auto worker = UPAsynchronousScheduler::create("gxv_alss", 4096, 7);
//   ignore(worker->startThreadWithAction([this] { capture(); }));
//
// An action is a function object of at most four words. It may hold references to objects until it has run. Adding an
// action does not allocate memory, because entries come from a fixed pool.
#pragma once
#include <new>
#include <utility>

#include "common/list.h"
#include "display/library/event_source.h"
#include "display/library/ref_counted.h"
#include "kernel/threads/wait.h"

class UPAsynchronousScheduler : public RefCounted {
 public:
  static constexpr u32 kMaxActions = 512;

  UPAsynchronousScheduler(const char* name, u64 stack_size, u32 priority);
  static Ref<UPAsynchronousScheduler> create(const char* name, u64 stack_size, u32 priority) {
    return make<UPAsynchronousScheduler>(name, stack_size, priority);
  }

  // Returns GXV_NO_RESOURCES if too many actions are waiting.
  template <typename Action>
  GXVStatus startThreadWithAction(Action action) {
    static_assert(sizeof(Action) <= sizeof Entry::action);
    Entry* const entry = createArgumentEntry();
    if (!entry) return GXV_NO_RESOURCES;
    new (entry->action) Action(std::move(action));
    entry->run = [](void* stored) {
      Action& action = *static_cast<Action*>(stored);
      action();
      action.~Action();
    };
    queue(*entry);
    return GXV_OK;
  }

  // Adds an action and returns after it has run. Must not be called on the worker thread itself.
  template <typename Action>
  GXVStatus startThreadWithActionSync(const Action& action) {
    bool is_done = false;
    const GXVStatus status = startThreadWithAction([&action, &is_done] {
      action();
      is_done = true;
      ignore(_ksq_thread_wakeup_all(&is_done));
    });
    if (status == GXV_OK)
      wait_until(&is_done, [&] { return __atomic_load_n(&is_done, __ATOMIC_ACQUIRE); });
    else
      log_start_failure(status);
    return status;
  }

  u32 type_tag() const override { return 'UPAS'; }

 private:
  ~UPAsynchronousScheduler() override;

  struct Entry : Link<Entry> {
    void (*run)(void* action);
    alignas(8) std::byte action[32];
  };
  static void log_start_failure(GXVStatus status);
  Entry* createArgumentEntry();
  void queue(Entry& entry);
  void performActions_gated();

  UPWorkloop workloop_;
  GXV::UPInterruptEventSource command_;
  _ksq_lock lock_;  // protects `waiting_` and `free_`
  List<Entry, Entry> waiting_, free_;
  Entry pool_[kMaxActions];
};

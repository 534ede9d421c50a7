// Pools of kernel objects, created at the start. Most users keep an object as long as they exist:
//
//   const PoolObject<CSemaphorePool> answered_;
//   KSQ_semaphore_wait(answered_);
#pragma once
#include "kernel/threads/queue.h"
#include "kernel/time/timer.h"
#include "neural/framework/objects/bounded_queue.h"
#include "neural/framework/objects/logger.h"
#include "neural/framework/tasks/mailbox.h"
#include "neural/framework/tasks/mutex.h"

class CRTOSObjectPool : public CObject {
 public:
  CRTOSObjectPool(const char* name, CObject* parent) : CObject(name, parent) {}
  ~CRTOSObjectPool() override { Stop(); }

  void Start(u64 count, u64 object_size);
  void Stop();  // objects that are still in use are lost
  // `destination` points to a pointer, which stays unchanged if the pool is empty.
  void ObjectAcquire(void* destination);
  int ObjectReturn(const void* source);  // -1: the pool is already full
  virtual void PoolInit() {}             // prepares all free objects

  u64 size() const { return size_; }
  u32 Available() const { return size_ ? KSQ_queue_count(&free_) : 0; }
  void Info(PrintFunction out) const override;

 protected:
  template <typename Prepare>
  void for_each_free_object(Prepare prepare) {
    for (u32 i = Available(); i > 0; --i) {
      void* object;
      if (KSQ_queue_try_remove(&free_, &object) != KSQ_ST_OK) return;
      prepare(object);
      ObjectReturn(&object);
    }
  }

 private:
  _ksq_queue free_{};
  u64 size_ = 0;
  u32 watermark_ = 0;  // maximum number of objects in use at once
};

template <typename T>
class ObjectPool : public CRTOSObjectPool {
 public:
  using Object = T;
  static inline ObjectPool* instance = nullptr;

  ObjectPool(const char* name, CObject* parent, u64 count) : CRTOSObjectPool(name, parent) {
    Start(count, sizeof(Object));
    instance = this;
  }
  ~ObjectPool() override { instance = nullptr; }

  Object* Acquire() {  // null: the pool is empty
    Object* object = nullptr;
    ObjectAcquire(&object);
    return object;
  }
  int Return(Object*& object) {
    if (!object) return 0;
    reset_object(*object);
    const int result = ObjectReturn(&object);
    object = nullptr;
    return result;
  }

 private:
  virtual void reset_object(Object&) {}
};

class CQueuePool : public ObjectPool<_zqm_queue> {
 public:
  using ObjectPool::ObjectPool;
};

class CTimerPool : public ObjectPool<_ksq_timer_call> {
 public:
  using ObjectPool::ObjectPool;
};

class CMailboxPool : public ObjectPool<OSMAILBOX> {
 public:
  using ObjectPool::ObjectPool;

 private:
  void reset_object(OSMAILBOX& mailbox) override { ignore(os_mailbox_queue_destroy(&mailbox)); }
};

class CResourcePool : public ObjectPool<_zqm_mutex> {
 public:
  using ObjectPool::ObjectPool;
  void PoolInit() override;
};

class CSemaphorePool : public ObjectPool<_ksq_semaphore> {
 public:
  using ObjectPool::ObjectPool;
  void PoolInit() override;
  static const char* SemaStatus(const _ksq_semaphore* semaphore);
  void Status(PrintFunction, const char*, bool) const {}

 private:
  void reset_object(_ksq_semaphore& semaphore) override { ignore(KSQ_semaphore_try(&semaphore)); }
};

// Limits the number of PooledSignal objects. The pool does not contain the objects, but only counts them.
class CSignalPool : public CObject {
 public:
  static inline CSignalPool* instance = nullptr;

  CSignalPool(const char* name, CObject* parent, u64 size);
  ~CSignalPool() override { instance = nullptr; }
  bool Acquire();  // may be called by interrupt handlers
  void Return();
  u64 size() const { return size_; }
  u64 Available() const { return free_; }
  void Info(PrintFunction out) const override;

 private:
  const u64 size_;
  u64 free_, exchanged_ = 0, watermark_ = 0;  // protected by masking interrupts
};

template <typename Pool>
class PoolObject {
 public:
  using Object = typename Pool::Object;

  PoolObject() : object_(Pool::instance->Acquire()) { ZQM_ASSERT_TEXT(object_, "the pool is empty"); }
  ~PoolObject() { Pool::instance->Return(object_); }
  PoolObject(const PoolObject&) = delete;

  operator Object*() const { return object_; }
  Object* operator->() const { return object_; }

 private:
  Object* object_;
};

// A semaphore that a task waits for in addition to its standard ones.
class PooledSignal : public PoolObject<CSemaphorePool> {
 public:
  PooledSignal() { ZQM_ASSERT_TEXT(CSignalPool::instance->Acquire(), "signalAvail == true"); }
  ~PooledSignal() { CSignalPool::instance->Return(); }
};

inline void signal_semaphore(void* semaphore) {  // signals a semaphore; can be used as a callback
  ignore(KSQ_semaphore_signal(static_cast<_ksq_semaphore*>(semaphore)));
}
inline void wait_for_signal(_ksq_semaphore* semaphore) {  // continues to wait if the wait is interrupted
  while (KSQ_ST_IS_ERROR(KSQ_semaphore_wait(semaphore))) {
  }
}

struct KernelObjects {
  explicit KernelObjects(CObject* parent);

  CQueuePool queues;
  CMailboxPool mailboxes;
  CResourcePool mutexes;
  CSemaphorePool semaphores;
  CSignalPool signals;
  CTimerPool timers;
};

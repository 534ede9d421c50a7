#include "neural/framework/tasks/system_services.h"

#include <algorithm>
#include <memory>

#include "neural/framework/tasks/kernel_objects.h"
#include "neural/framework/tasks/work_task.h"

namespace {
// A table of objects that are identified by their index.
template <typename Entry, u32 size>
class HandleTable {
 public:
  constexpr explicit HandleTable(const char* rule) : rule_(rule) {}

  template <typename... Arguments>
  s64 create(Arguments... arguments) {
    const CScopedLock guard(&lock_);
    for (u32 i = 0; i < size; ++i) {
      if (entries_[i]) continue;
      entries_[i] = std::make_unique<Entry>(arguments...);
      return i;
    }
    return -1;
  }
  void remove(s64 number) {
    const CScopedLock guard(&lock_);
    at(number).reset();
  }
  void clear() {
    const CScopedLock guard(&lock_);
    for (auto& entry : entries_) entry.reset();
  }
  Entry* find(s64 number) { return at(number).get(); }

 private:
  std::unique_ptr<Entry>& at(s64 number) {
    ZQM_ASSERT_TEXT(number >= 0 && number < size, rule_);
    return entries_[number];
  }

  const char* const rule_;  // the assertion that is reported for invalid numbers
  std::unique_ptr<Entry> entries_[size];
  _zqm_mutex lock_;
};

// A counting semaphore. The kernel's semaphore is binary, so it only wakes waiting threads; the count is kept here.
class CountingSemaphore {
 public:
  explicit CountingSemaphore(u64 count) : count_(count) {}

  void give() {
    {
      const LockGuard guard(lock_);
      ++count_;
    }
    ignore(KSQ_semaphore_signal(changed_));
  }
  bool take(bool wait) {
    for (;;) {
      {
        const LockGuard guard(lock_);
        if (count_) {
          // Wakes another thread: `changed_` is binary, so two calls of give() may have woken only one.
          if (--count_) ignore(KSQ_semaphore_signal(changed_));
          return true;
        }
      }
      if (!wait) return false;
      ignore(KSQ_semaphore_wait(changed_));
    }
  }

 private:
  _ksq_lock lock_;
  u64 count_;
  const PoolObject<CSemaphorePool> changed_;
};

class MessageQueue {
 public:
  MessageQueue(u32 width, u64 depth)
      : width_(width), depth_(depth), buffer_(new u8[(depth + 1) * width]()), room_(depth), messages_(0) {}

  int send(const void* message, std::size_t size) {
    OXLU_CHECK(size <= width_, "msgSize <= msgQCb[msgQ].width");
    room_.take(true);
    {
      const LockGuard guard(lock_);
      std::copy_n(static_cast<const u8*>(message), std::min<std::size_t>(size, width_), slot(write_));
    }
    messages_.give();
    return 0;
  }
  int receive(void* buffer, std::size_t& size) {
    if (!messages_.take(false)) return -1;
    OXLU_CHECK(size >= width_, "*msgSize >= msgQCb[msgQ].width");
    {
      const LockGuard guard(lock_);
      std::copy_n(slot(read_), std::min<std::size_t>(size, width_), static_cast<u8*>(buffer));
    }
    size = width_;
    room_.give();
    return 0;
  }

 private:
  u8* slot(u64& index) {
    const u64 now = index;
    index = index < depth_ ? index + 1 : 0;
    return buffer_.get() + now * width_;
  }

  const u32 width_;
  const u64 depth_;
  const std::unique_ptr<u8[]> buffer_;
  _ksq_lock lock_;
  u64 read_ = 0, write_ = 0;
  CountingSemaphore room_, messages_;
};

HandleTable<MessageQueue, MAXMSGQNBR> queues{"msgQ < MAXMSGQNBR"};
HandleTable<CountingSemaphore, MAXSEMANBR> semaphores{"semaId < MAXSEMANBR"};
bool has_queues = false, has_semaphores = false;
CWorkThreadInfo* threads = nullptr;
}  // namespace

void oxluZqmInit() {
  mutexInit();
  memObjectInit();
  semaInit();
  msgQInit();
  threads = new CWorkThreadInfo("MyThread", nullptr);
}
void oxluZqmDeInit() {
  msgQDeInit();
  semaDeInit();
  memObjectDeInit();
  mutexDeInit();
  delete std::exchange(threads, nullptr);
}

void msgQInit() {
  OXLU_CHECK(!has_queues, "false == inited");
  has_queues = true;
}
void msgQDeInit() {
  if (std::exchange(has_queues, false)) queues.clear();
}
msgQId_t msgQCreate(u32 width, u64 depth) { return queues.create(width, depth); }
void msgQDelete(msgQId_t queue) { queues.remove(queue); }

int msgQSend(msgQId_t id, const void* message, std::size_t size) {
  MessageQueue* const queue = queues.find(id);
  OXLU_CHECK(queue != nullptr, "true == msgQCb[msgQ].used");
  return queue ? queue->send(message, size) : -1;
}
int msgQRecv(msgQId_t id, void* buffer, std::size_t* size) {
  MessageQueue* const queue = queues.find(id);
  OXLU_CHECK(queue != nullptr, "true == msgQCb[msgQ].used");
  return queue ? queue->receive(buffer, *size) : -1;
}

void semaInit() {
  OXLU_CHECK(!has_semaphores, "0 == inited");
  has_semaphores = true;
}
void semaDeInit() {
  if (std::exchange(has_semaphores, false)) semaphores.clear();
}
semaId_t semaCreate(u64 count) { return semaphores.create(count); }
void semaDelete(semaId_t semaphore) { semaphores.remove(semaphore); }

int semaGive(semaId_t id) {
  CountingSemaphore* const semaphore = semaphores.find(id);
  OXLU_CHECK(semaphore != nullptr, "sema[semaId].isUsed");
  if (!semaphore) return -1;
  semaphore->give();
  return 0;
}
int semaTake(semaId_t id, int wait) {
  CountingSemaphore* const semaphore = semaphores.find(id);
  OXLU_CHECK(semaphore != nullptr, "sema[semaId].isUsed");
  return semaphore && semaphore->take(wait) ? 0 : -1;
}

mutexId_t mutexCreate() { return CResourcePool::instance->Acquire(); }
void mutexDelete(mutexId_t mutex) { CResourcePool::instance->Return(mutex); }
int mutexTake(mutexId_t mutex) {
  zqm_mutex_take(mutex);
  return 0;
}
int mutexGive(mutexId_t mutex) {
  zqm_mutex_give(mutex);
  return 0;
}

void memObjectInit() {}
void memObjectDeInit() {}

void check_abort(u64 condition, const char* format, ...) {
  if (condition & 1) return;
  std::va_list arguments;
  va_start(arguments, format);
  CLogger::VPrint(format, arguments);
  va_end(arguments);
}

// A bounded queue of messages from any number of tasks to one IO object.
#pragma once
#include <atomic>
#include <memory>

#include "neural/framework/tasks/kernel_objects.h"
#include "neural/framework/tasks/message.h"

class CPipe : public CObject {
 public:
  CPipe(const char* name, CObject* parent, int depth);

  // Sets the reader. Null: posted messages are discarded.
  void AttachFilter(CObject* consumer);
  void AttachSemaphore(_ksq_semaphore* semaphore);

  // Post() waits for room, and Pend() for a message: up to `milliseconds`, or without a limit (-1). Both return -1 if
  // the time has elapsed.
  int Post(const zqmMsg* message, int milliseconds);
  int Pend(zqmMsg* message, int milliseconds);
  void Info(PrintFunction out) const override;

 private:
  struct TransferCounts {
    std::atomic<u64> posted = 0, exchanged = 0;
    u64 watermark = 0;  // protected by the pipe's lock
    std::atomic<u64> in_use = 0;

    void count_posted(u64 count);
    void count_removed(u64 count);
    void print(PrintFunction out) const;
  };
  KSQ_status enqueue(const zqmMsg* message, int milliseconds);

  const int depth_;
  const std::unique_ptr<zqmMsg[]> storage_;
  const PoolObject<CResourcePool> lock_;
  const PoolObject<CQueuePool> queue_;
  CObject* consumer_ = nullptr;
  _ksq_semaphore* semaphore_ = nullptr;
  TransferCounts messages_, buffers_;
};

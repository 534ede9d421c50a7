// A queue of messages of different lengths that wait for the host.
#pragma once
#include <atomic>
#include <memory>

#include "common/types.h"

class PendingMessageQueue {
 public:
  explicit PendingMessageQueue(u32 size) : bytes_(new u8[size]), size_(size) {}

  // `head` is stored with the message, and pop() returns it. Its member `length` is the message's length. Returns
  // false if there is no room.
  template <typename Head>
  bool push(const Head& head, const void* message) {
    if (sizeof head + head.length > size_ - used()) return false;
    write(&head, sizeof head);
    write(message, head.length);
    return true;
  }
  template <typename Head>
  Head pop(void* message) {  // the queue must not be empty
    Head head;
    read(&head, sizeof head);
    read(message, head.length);
    return head;
  }
  bool is_empty() const { return !used(); }
  u64 used() const { return written_ - read_; }  // in bytes

 private:
  void write(const void* from, u32 length);
  void read(void* to, u32 length);

  const std::unique_ptr<u8[]> bytes_;
  const u64 size_;
  std::atomic<u64> written_ = 0, read_ = 0;  // total numbers of bytes written and read so far
};

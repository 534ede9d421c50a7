// Messages that wait for the host, each as long as it is, in the order of their arrival.
#pragma once
#include <atomic>
#include <memory>

#include "common/types.h"

class WaitingMessages {
 public:
  explicit WaitingMessages(u32 size) : bytes_(new u8[size]), size_(size) {}

  // What its sender wants to find again goes before it. False: there is no room.
  template <typename Head>
  bool put(const Head& head, const void* message) {
    if (sizeof head + head.length > size_ - used()) return false;
    write(&head, sizeof head);
    write(message, head.length);
    return true;
  }
  template <typename Head>
  Head take(void* message) {  // not if it is empty
    Head head;
    read(&head, sizeof head);
    read(message, head.length);
    return head;
  }
  bool is_empty() const { return !used(); }
  u64 used() const { return written_ - read_; }  // bytes

 private:
  void write(const void* from, u32 length);
  void read(void* to, u32 length);

  const std::unique_ptr<u8[]> bytes_;
  const u64 size_;
  std::atomic<u64> written_ = 0, read_ = 0;  // since the start
};

// A first-in-first-out queue of 128-bit messages: one direction of a hardware mailbox.
#pragma once
#include <deque>
#include <functional>

#include "common/types.h"

namespace soc {

struct Message {
  u64 payload = 0;
  u32 endpoint = 0;
  bool operator==(const Message&) const = default;
};

class MessageQueue {
 public:
  explicit MessageQueue(std::size_t depth) : depth_(depth) {}
  MessageQueue(const MessageQueue&) = delete;

  // Called after a push to notify the reader, and after a pop to notify the writer.
  std::function<void()> on_push, on_pop;
  std::function<void()> on_change;  // updates the interrupt lines; called before `on_push` and `on_pop`

  void push(const Message& message);  // if the queue is full, loses the message and sets the overflow error
  Message pop();                      // if the queue is empty, returns zeros and sets the underflow error
  std::size_t size() const { return messages_.size(); }
  bool is_full() const { return messages_.size() >= depth_; }
  bool is_empty() const { return messages_.empty(); }
  bool has_overflowed() const { return overflowed_; }
  bool has_underflowed() const { return underflowed_; }

  // The registers of a queue are pairs of 64-bit words. Accessing the second word completes the message.
  void write_word(unsigned index, u64 value);
  u64 read_word(unsigned index);

 private:
  void notify(const std::function<void()>& other) const;

  std::size_t depth_;
  std::deque<Message> messages_;
  u64 first_word_ = 0;
  bool overflowed_ = false, underflowed_ = false;
};

}  // namespace soc

#include "soc/message_queue.h"

#include <algorithm>

#include "common/fields.h"

namespace soc {
namespace {

union EndpointWord {
  u64 word = 0;
  Field64<0, 31> endpoint;
  Field64<53, 55> waiting;  // messages that follow this one, at most 7
};

}  // namespace

void MessageQueue::notify(const std::function<void()>& other) const {
  if (on_change) on_change();
  if (other) other();
}

void MessageQueue::push(const Message& message) {
  if (is_full())
    overflowed_ = true;
  else
    messages_.push_back(message);
  notify(on_push);
}

Message MessageQueue::pop() {
  Message message;
  if (is_empty()) {
    underflowed_ = true;
  } else {
    message = messages_.front();
    messages_.pop_front();
  }
  notify(on_pop);
  return message;
}

void MessageQueue::write_word(unsigned index, u64 value) {
  if (index == 0)
    first_word_ = value;
  else
    push({first_word_, static_cast<u32>(value)});
}

u64 MessageQueue::read_word(unsigned index) {
  if (index == 0) return is_empty() ? 0 : messages_.front().payload;
  EndpointWord word;
  word.waiting = std::min<u64>(size() ? size() - 1 : 0, 7);
  word.endpoint = pop().endpoint;
  return word.word;
}

}  // namespace soc

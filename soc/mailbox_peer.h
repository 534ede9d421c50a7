// The other end of a mailbox, through which the host or another coprocessor exchanges messages with the firmware.
#pragma once
#include <optional>

#include "soc/message_queue.h"

namespace soc {

class MailboxPeer {
 public:
  MailboxPeer(MessageQueue& to_firmware, MessageQueue& from_firmware)
      : to_(to_firmware), from_(from_firmware) {}

  bool can_send() const { return !to_.is_full(); }
  void send(const Message& message) { to_.push(message); }
  std::optional<Message> receive() { return from_.is_empty() ? std::nullopt : std::optional(from_.pop()); }

  // Handlers are called during the firmware's register access: after it has sent a message, and after it has taken one.
  void on_message(std::function<void()> handler) { from_.on_push = std::move(handler); }
  void on_space_available(std::function<void()> handler) { to_.on_pop = std::move(handler); }

 private:
  MessageQueue &to_, &from_;
};

}  // namespace soc

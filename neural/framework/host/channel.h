// A channel to or from the host: a ring of messages, and a doorbell that notifies the other side. Any thread and any
// interrupt handler may use it.
#pragma once
#include "kernel/devices/interrupt_lines.h"
#include "kernel/threads/semaphore.h"
#include "neural/protocol/ring.h"

class CChannelManager;

class Channel {
 public:
  Channel(CChannelManager& manager, u64 index, std::span<ChannelEntry> entries, ChannelDirection direction)
      : manager_(manager), index_(index), ring_(entries, direction, Ring::kFirmware) {}
  Channel(const Channel&) = delete;

  CChannelManager& manager() const { return manager_; }
  u64 index() const { return index_; }  // index of the channel in its manager
  u32 size() const { return ring_.size(); }
  bool has_space();  // false: all entries are in use until the host returns one
  bool has_message() const;
  bool send(const Message& message);
  std::optional<Message> receive();
  // Receives a message and returns its entry to the host at once, without ringing the doorbell.
  std::optional<Message> receive_without_answer();

  // The listener is called by an interrupt handler each time the host has rung. It is for urgent work; other users
  // register with the channel's manager.
  void set_listener(KSQ_interrupt_handler listener, void* argument);
  void set_listener(_ksq_semaphore* semaphore);  // null: removes the listener

  struct Statistics {
    u32 sent = 0, received = 0;
    int next_sent = 0, next_received = 0;  // index of the next entry; -1: none is available
  };
  Statistics statistics() const;

 private:
  friend class CChannelManager;
  void notify_listener() const {
    if (listener_) listener_(listener_argument_);
  }

  CChannelManager& manager_;  // rings the doorbell
  const u64 index_;
  Ring ring_;  // protected, like all following members, by masking interrupts
  u32 sent_ = 0, received_ = 0;
  KSQ_interrupt_handler listener_ = nullptr;
  void* listener_argument_ = nullptr;
};

// Variants for callers that need numeric results: 0, or -1 if there is no room or no message.
inline int IOProcessorChannelSend(Channel* channel, u64 address, u64 length, u64 argument) {
  return channel->send({address, length, argument}) ? 0 : -1;
}
inline int unpack_message(const std::optional<Message>& message, u64* address, u64* length, u64* argument) {
  if (!message) return -1;
  *address = message->address;
  *length = message->length;
  *argument = message->argument;
  return 0;
}
inline int IOProcessorChannelReceive(Channel* channel, u64* address, u64* length, u64* argument) {
  return unpack_message(channel->receive(), address, length, argument);
}
inline int IOProcessorChannelUnidirectionalReceive(Channel* channel, u64* address, u64* length,
                                                   u64* argument) {
  return unpack_message(channel->receive_without_answer(), address, length, argument);
}
inline bool IOProcessorChannelMessageAvailable(const Channel* channel) { return channel->has_message(); }
inline int IOProcessorChannelUnidirectionalSend(Channel* channel, u64 address, u64 length, u64 argument) {
  return IOProcessorChannelSend(channel, address, length, argument);
}
inline void IOProcessorChannelStats(const Channel* channel, u32* sent, u32* received, int* next_received,
                                    int* next_sent) {
  const Channel::Statistics now = channel->statistics();
  *sent = now.sent;
  *received = now.received;
  *next_received = now.next_received;
  *next_sent = now.next_sent;
}

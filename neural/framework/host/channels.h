// The ways between us and the host. Each is a ring of messages with a doorbell in either direction.
#pragma once
#include <utility>

#include "kernel/devices/window.h"
#include "kernel/exceptions/interrupts.h"
#include "kernel/threads/semaphore.h"
#include "neural/framework/host/channel_table.h"
#include "neural/framework/objects/object.h"
#include "neural/protocol/ring.h"

class Channel : public CObject {
 public:
  Channel(ChannelRow* table, u32 index, Registers doorbells, CObject* parent);

  u32 index() const { return doorbell_; }
  u32 size() const { return ring_.size(); }
  bool has_room();  // or the host has not given any entry back
  bool send(const Message& message);
  std::optional<Message> receive();

  // Calls this whenever the host has rung, as an interrupt handler.
  void notify(KSQ_interrupt_handler listener, void* argument);
  void notify(_ksq_semaphore* semaphore);  // null: nobody listens any more

 private:
  friend class Channels;
  const u32 doorbell_;
  const Registers doorbells_;
  Ring ring_;
  KSQ_interrupt_handler listener_ = nullptr;
  void* listening_ = nullptr;
};

class Channels {
 public:
  Channels(ChannelRow* table, CObject* parent)
      : Channels(table, parent, std::make_integer_sequence<u32, kChannels>()) {}

  Channel& operator[](ChannelIndex index) { return channels_[index]; }

 private:
  template <u32... index>
  Channels(ChannelRow* table, CObject* parent, std::integer_sequence<u32, index...>)
      : doorbells_(map_doorbells()), channels_{Channel(table, index, doorbells_, parent)...} {
    take_doorbells();
  }
  static Registers map_doorbells();
  void take_doorbells();
  void ring();

  const Registers doorbells_;
  Channel channels_[kChannels];
};

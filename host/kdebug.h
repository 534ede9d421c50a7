// Receives the coprocessor's debug events. The host provides a ring and a filter, and reads the events when the
// coprocessor announces them:
//
//   session.kdebug.start();
//   session.kdebug.set_filter(0x21, 0x03, false);
//   ... session.kdebug.events ...
#pragma once
#include <functional>

#include "host/mailbox.h"
#include "host/shared_memory.h"
#include "kernel/protocol/kdebug_format.h"

namespace host {

std::string to_text(const KdebugEvent& event);

class Kdebug {
 public:
  Kdebug(Endpoint& endpoint, SharedMemory& memory);

  void start();  // provides a ring and a filter that passes all events, then starts recording
  void record(bool on) { send(on ? kKdebugEnable : kKdebugDisable); }
  void set_filter(u8 event_class, u8 subclass, bool pass);
  // Requests an announcement of new events; the coprocessor also sends one when the ring is filling up.
  void request_new_events() { send(kKdebugRequestNotification); }
  void read_remaining_events();  // reads the events that a stopped image could not announce any more
  void reset();                  // discards all events in the ring

  std::vector<KdebugEvent> events;
  std::function<void(const KdebugEvent&)> on_event;
  void enable_reading(bool on);                    // if off, the host reads nothing and the ring fills up
  void discard_notification() { ready_.reset(); }  // like a driver that stops the endpoint

  // Asks for the coprocessor's own ring, which is then used instead of the host's.
  void request_ring_address() { send(kKdebugQuery); }
  u32 capacity() const { return capacity_; }  // in events
  u64 clock_type() const { return time_type_; }

 private:
  void receive(const KdebugWord& word);
  void read();
  u32 slot_count() const;
  void send(u32 type, u64 value = 0);

  Endpoint& endpoint_;
  SharedMemory& memory_;
  Buffer ring_, filter_;
  u32 capacity_ = 0, read_index_ = 0;
  bool reading_ = true;
  // End of the events that the coprocessor has announced and the host has not acknowledged.
  std::optional<u32> ready_;
  u64 time_type_ = 0;
};

}  // namespace host

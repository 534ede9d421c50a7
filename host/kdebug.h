// The coprocessor's debug events. The host provides the ring and the filter, and takes the events out as they come:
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

  void start();  // gives the coprocessor a ring and a filter that lets everything pass, and records
  void record(bool on) { send(on ? kKdebugEnable : kKdebugDisable); }
  void set_filter(u8 event_class, u8 subclass, bool pass);
  void fetch() { send(kKdebugNotifyMe); }  // the coprocessor does so by itself when the ring gets full
  void read_rest();                        // of an image that has stopped, and tells of no more
  void reset();                            // all events in the ring are forgotten

  std::vector<KdebugEvent> events;
  std::function<void(const KdebugEvent&)> on_event;
  void set_reading(bool on);  // a host that does not read lets the ring fill up

  void query() { send(kKdebugQuery); }        // a ring of the coprocessor's own is used from then on
  u32 capacity() const { return capacity_; }  // in events
  u64 time_type() const { return time_type_; }

 private:
  void receive(const KdebugWord& word);
  void read();
  u32 slots() const;
  void send(u32 type, u64 value = 0);

  Endpoint& endpoint_;
  SharedMemory& memory_;
  Buffer ring_, filter_;
  u32 capacity_ = 0, read_index_ = 0;
  bool reading_ = true;
  std::optional<u32> ready_;  // the coprocessor has said so and waits for an answer
  u64 time_type_ = 0;
};

}  // namespace host

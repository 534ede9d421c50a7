// A lock-free ring that passes events from an interrupt handler to a task.
#pragma once
#include <memory>
#include <optional>

#include "neural/framework/objects/object.h"

struct InterruptEvent {
  u32 event = 0, status = 0;
  u64 time = 0;
  u64 unused[2] = {};
};

template <typename Event>
class InterruptEventRing {
 public:
  explicit InterruptEventRing(u32 depth) : events_(new Event[depth + 1]()), nodes_(depth + 1) {}

  bool write(const Event& event) {  // false: the ring is full, and the event is lost
    ++written_;
    const u64 next = next_index(write_);
    if (next == __atomic_load_n(&read_, __ATOMIC_ACQUIRE)) {
      error_ = 1;
      return false;
    }
    events_[write_] = event;
    __atomic_store_n(&write_, next, __ATOMIC_RELEASE);
    return true;
  }
  std::optional<Event> read() {
    if (is_empty()) return {};
    ++taken_;
    const Event event = events_[read_];
    __atomic_store_n(&read_, next_index(read_), __ATOMIC_RELEASE);
    return event;
  }
  bool is_empty() const { return read_ == __atomic_load_n(&write_, __ATOMIC_ACQUIRE); }
  bool has_overflowed() const { return error_; }

 protected:
  u64 next_index(u64 index) const { return index + 1 < nodes_ ? index + 1 : 0; }

  const std::unique_ptr<Event[]> events_;
  const u64 nodes_;  // one more than the capacity: a node always stays empty
  u64 write_ = 0, read_ = 0;
  u32 taken_ = 0, written_ = 0;
  u32 error_ = 0;
};

class CInterruptBuffer : public CObject, public InterruptEventRing<InterruptEvent> {
 public:
  CInterruptBuffer(const char* name, CObject* parent, u32 depth)
      : CObject(name, parent), InterruptEventRing(depth) {}
  void Info(PrintFunction out) const override;
};

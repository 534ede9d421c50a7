#include "host/kdebug.h"

#include <algorithm>
#include <utility>

#include "host/text.h"

namespace host {

std::string to_text(const KdebugEvent& event) {
  const KdebugId id{event.id};
  return print("%s class 0x%02x, subclass 0x%02x, code 0x%04x  %#x %#x %#x %#x, thread %#x",
               format_ticks_as_seconds(event.time).c_str(), +id.event_class, +id.subclass, +id.code,
               event.arguments[0], event.arguments[1], event.arguments[2], event.arguments[3], event.thread);
}

Kdebug::Kdebug(Endpoint& endpoint, SharedMemory& memory) : endpoint_(endpoint), memory_(memory) {
  endpoint_.on_message([this](u64 word) { receive({word}); });
}

void Kdebug::start() {
  if (ring_.bytes.empty()) {
    if (!capacity_) capacity_ = kKdebugHostRingCapacity;
    ring_ = memory_.allocate(capacity_ * sizeof(KdebugEvent));
    filter_ = memory_.allocate(kKdebugFilterSize);
    std::ranges::fill(filter_.bytes, std::byte{0xFF});
  }
  read_index_ = 0;
  send(kKdebugSetRing, ring_.address);
  send(kKdebugSetFilter, filter_.address);
  record(true);
}

void Kdebug::set_filter(u8 event_class, u8 subclass, bool pass) {
  KdebugId id;
  id.event_class = event_class;
  id.subclass = subclass;
  const u32 bit = id.filter_bit;
  u8& byte = filter_.at<u8>(bit / 8);
  byte = static_cast<u8>((byte & ~(1 << bit % 8)) | pass << bit % 8);
  send(kKdebugFilterChanged);
}

void Kdebug::reset() {
  read_index_ = 0;
  send(kKdebugReset);
}

void Kdebug::receive(const KdebugWord& word) {
  switch (word.type) {
    case kKdebugRequiredCapacity: capacity_ = static_cast<u32>(word.value); return;
    case kKdebugRingAddress:
      capacity_ = static_cast<u32>(word.capacity);
      ring_ = memory_.at(word.ring_page << 12, capacity_ * sizeof(KdebugEvent));
      return read();
    case kKdebugFilterAddress: filter_ = memory_.at(word.value, kKdebugFilterSize); return;
    case kKdebugTimeTypeChanged: time_type_ = word.value; return;
    case kKdebugReady:
      ready_ = static_cast<u32>(word.value);
      if (ring_.bytes.empty())
        request_ring_address();  // read() does nothing yet, and runs again once the address is known
      return read();
  }
}

void Kdebug::enable_reading(bool on) {
  reading_ = on;
  read();
}

u32 Kdebug::slot_count() const {
  return static_cast<u32>(std::min<u64>(capacity_, ring_.bytes.size() / sizeof(KdebugEvent)));
}

void Kdebug::read_remaining_events() {
  if (slot_count()) ready_ = (read_index_ + slot_count() - 1) % slot_count();
  read();
}

// An event without a time is still being written. It is read at the next notification.
void Kdebug::read() {
  if (!reading_ || !ready_ || ring_.bytes.empty()) return;
  const u32 end = *std::exchange(ready_, std::nullopt), slots = this->slot_count();
  if (end >= slots) return;
  while (read_index_ != end) {
    const auto event = ring_.at<KdebugEvent>(read_index_ * sizeof(KdebugEvent));
    if (!event.time) break;
    events.push_back(event);
    if (on_event) on_event(event);
    read_index_ = (read_index_ + 1) % slots;
  }
  send(kKdebugConsumed, read_index_);
}

void Kdebug::send(u32 type, u64 value) {
  KdebugWord word;
  word.type = type;
  word.value = value;
  endpoint_.send(word.word);
}

}  // namespace host

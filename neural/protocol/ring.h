// One side's view of a channel's ring. Each entry belongs to one of the two sides. A side fills its own entries in
// order, and gets them back when the other side answers. The side that sends requests initialises all entries, which
// then belong to it. Each side rings the channel's doorbell after a message or an answer; only the host's answers on
// one-way rings need no doorbell.
#pragma once
#include <optional>
#include <span>

#include "neural/protocol/boot.h"

struct Message {
  u64 address = 0, length = 0, argument = 0;
};

class Ring {
 public:
  enum Side { kFirmware, kHost };

  Ring() = default;
  Ring(std::span<ChannelEntry> entries, u32 direction, Side side)
      : entries_(entries),
        own_((direction == kRequestsFromHost) == (side == kHost)),
        one_way_(direction == kNotificationsFromFirmware ? kOneWayFlag : 0),
        free_(own_ ? static_cast<u32>(entries.size()) : 0) {
    if (own_)
      for (ChannelEntry& entry : entries_) entry = {own_ | one_way_, 0, 0, {}};
  }

  u32 size() const { return static_cast<u32>(entries_.size()); }

  // Returns whether there is a free entry. On one-way rings, this also takes back entries that the other side has
  // returned, since no thread calls receive() for them.
  bool has_space() {
    if (is_one_way_sender() && !free_) receive();
    return free_;
  }

  bool send(const Message& message) {  // false: there is no room
    if (!has_space()) return false;
    ChannelEntry& entry = entries_[next_sent_];
    entry.length = message.length;
    entry.argument = message.argument;
    __atomic_store_n(&entry.address, message.address | one_way_ | (own_ ^ 1), __ATOMIC_RELEASE);
    --free_;
    advance_index(next_sent_);
    return true;
  }

  bool has_message() const { return free_ < entries_.size() && (next_address() & kOwnerFlag) == own_; }

  std::optional<Message> receive() {
    if (free_ == entries_.size()) return {};
    const ChannelEntry& entry = entries_[next_received_];
    const u64 address = next_address();
    if ((address & kOwnerFlag) != own_) return {};
    ++free_;
    advance_index(next_received_);
    return Message{address & ~(kOwnerFlag | kOneWayFlag), entry.length, entry.argument};
  }

  // Return the index of the next entry to send or receive, for reports; -1: none is available.
  int next_index_to_send() const { return free_ || is_one_way_sender() ? static_cast<int>(next_sent_) : -1; }
  int next_index_to_receive() const {
    return free_ < entries_.size() && !is_one_way_sender() ? static_cast<int>(next_received_) : -1;
  }

 private:
  static constexpr u64 kOwnerFlag = 1, kOneWayFlag = 2;  // flags in an entry's address

  bool is_one_way_sender() const { return one_way_ && own_; }
  u64 next_address() const { return __atomic_load_n(&entries_[next_received_].address, __ATOMIC_ACQUIRE); }
  void advance_index(u32& index) const { index = index + 1 < entries_.size() ? index + 1 : 0; }

  std::span<ChannelEntry> entries_;
  // Value of the flag kOwnerFlag in the entries that this side holds: 0 or 1. The flag has the opposite value in the
  // entries that the other side holds.
  u64 own_ = 0;
  u64 one_way_ = 0;
  u32 free_ = 0;
  u32 next_sent_ = 0, next_received_ = 0;
};

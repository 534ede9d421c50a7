// A set of the 128 channels.
#pragma once
#include <bit>

#include "gpu/protocol/layout.h"

class ChannelMask {
 public:
  constexpr ChannelMask() = default;
  constexpr ChannelMask(u64 low, u64 high) : words_{low, high} {}
  u64 word(u32 index) const { return words_[index]; }

  void add(u32 channel) { words_[channel / 64] |= bit(channel); }
  void remove(u32 channel) { words_[channel / 64] &= ~bit(channel); }
  bool has(u32 channel) const { return words_[channel / 64] & bit(channel); }
  bool is_empty() const { return !(words_[0] | words_[1]); }
  u32 first() const {  // returns kNoGpuChannel if the set is empty
    return words_[0] ? std::countr_zero(words_[0]) : 64 + std::countr_zero(words_[1]);
  }

  friend ChannelMask operator&(const ChannelMask& a, const ChannelMask& b) {
    return {a.words_[0] & b.words_[0], a.words_[1] & b.words_[1]};
  }

  friend ChannelMask operator|(const ChannelMask& a, const ChannelMask& b) {
    return {a.words_[0] | b.words_[0], a.words_[1] | b.words_[1]};
  }

  friend ChannelMask operator-(const ChannelMask& a, const ChannelMask& b) {
    return {a.words_[0] & ~b.words_[0], a.words_[1] & ~b.words_[1]};
  }
  ChannelMask with(u32 channel) const {
    ChannelMask more = *this;
    more.add(channel);
    return more;
  }
  ChannelMask without(u32 channel) const {
    ChannelMask rest = *this;
    rest.remove(channel);
    return rest;
  }

  // Iterates over the channels that the set contains when the loop begins, in ascending order.
  struct End {};
  class Iterator {
   public:
    explicit Iterator(const ChannelMask& mask);
    u32 operator*() const { return channel_; }
    Iterator& operator++();
    bool operator!=(End) const { return channel_ != kNoGpuChannel; }

   private:
    u64 words_[2];
    u32 channel_;
  };
  Iterator begin() const { return Iterator(*this); }
  End end() const { return {}; }

 private:
  static u64 bit(u32 channel) { return u64{1} << channel % 64; }

  u64 words_[2]{};
};

inline ChannelMask::Iterator::Iterator(const ChannelMask& mask)
    : words_{mask.words_[0], mask.words_[1]}, channel_(mask.first()) {}
inline ChannelMask::Iterator& ChannelMask::Iterator::operator++() {
  words_[channel_ / 64] &= ~bit(channel_);
  channel_ = ChannelMask(words_[0], words_[1]).first();
  return *this;
}

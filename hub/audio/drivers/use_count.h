// Something that is on while at least one user needs it. Its hardware is only touched for the first and after the last; if
// that fails, nothing has changed.
#pragma once
#include <array>

#include "common/io_status.h"

class UseCount {
 public:
  constexpr UseCount() = default;
  constexpr explicit UseCount(u32 users) : users_(users) {}

  IoStatus modifyRefCount(bool on) {
    return modifyRefCountAndCb(on, [](bool) { return IoStatus::ok; });
  }
  template <typename Switch>
  IoStatus modifyRefCountAndCb(bool on, Switch switch_hardware) {
    if (on ? users_ == ~0u : !users_) return on ? IoStatus::overrun : IoStatus::underrun;
    const bool changes = users_ == !on;
    if (changes)
      if (const IoStatus status = switch_hardware(on); status != IoStatus::ok) return status;
    users_ += on ? 1 : -1;
    return IoStatus::ok;
  }

  constexpr operator bool() const { return users_; }

 private:
  u32 users_ = 0;
};

// The bits of a mask, each of them counted.
template <u32 count>
class BitUses {
 public:
  static constexpr u32 kAll = (1u << count) - 1;

  // Tells which bits are on if that has changed.
  template <typename Write>
  IoStatus modifyRefCount(u32 mask, bool on, Write write_bits) {
    if (mask & ~kAll) return IoStatus::bad_argument;
    const BitUses before = *this;
    IoStatus status = IoStatus::ok;
    for (u32 i = 0; i < count && status == IoStatus::ok; ++i)
      if (mask >> i & 1) status = users_[i].modifyRefCount(on);
    if (status == IoStatus::ok && bits() != before.bits()) status = write_bits(bits());
    if (status != IoStatus::ok) *this = before;
    return status;
  }

  constexpr u32 bits() const {
    u32 bits = 0;
    for (u32 i = 0; i < count; ++i) bits |= u32{users_[i]} << i;
    return bits;
  }

 private:
  std::array<UseCount, count> users_{};
};

// One of the users. What did not go off for it last time is still on, and is not counted twice.
class Use {
 public:
  template <typename Switch>
  IoStatus enable(bool on, Switch enable_shared) {
    if (on == is_on_) return IoStatus::ok;
    const IoStatus status = enable_shared(on);
    if (status == IoStatus::ok) is_on_ = on;
    return status;
  }

  operator bool() const { return is_on_; }

 private:
  bool is_on_ = false;
};

// Several uses that belong together, in the order in which they go on: all or none. On the way off each goes that can.
template <u64 count, typename Switch>
IoStatus use_in_order(std::array<Use, count>& uses, bool on, Switch enable_shared) {
  IoStatus first = IoStatus::ok;
  for (u64 i = 0; i < count; ++i) {
    const u64 at = on ? i : count - 1 - i;
    const IoStatus status = uses[at].enable(on, [&](bool on) { return enable_shared(at, on); });
    if (status == IoStatus::ok) continue;
    if (first == IoStatus::ok) first = status;
    if (!on) continue;
    ignore(use_in_order(uses, false, enable_shared));
    return status;
  }
  return first;
}

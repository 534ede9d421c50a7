// Counts the users of a part of the hardware that is on while it has at least one user. The hardware is switched only
// for the first and the last user; if switching fails, the count does not change.
#pragma once
#include <array>

#include "common/io_status.h"

class UserCount {
 public:
  constexpr UserCount() = default;
  constexpr explicit UserCount(u32 users) : users_(users) {}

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

// Counts the users of each bit in a register.
template <u32 count>
class PerBitUserCounts {
 public:
  static constexpr u32 kAllBits = (1u << count) - 1;

  // Calls `write_bits` with the active bits if they have changed.
  template <typename Write>
  IoStatus modifyRefCount(u32 mask, bool on, Write write_bits) {
    if (mask & ~kAllBits) return IoStatus::bad_argument;
    const PerBitUserCounts before = *this;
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
  std::array<UserCount, count> users_{};
};

// Stores whether one client uses a part of the hardware, so that the client is never counted twice. If switching off
// fails, the client still counts as a user.
class UseFlag {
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

// Switches several parts on in order; if one fails, switches all off again. With `on` = false, switches them off in
// reverse order, and continues after a failure.
template <u64 count, typename Switch>
IoStatus switch_used_parts_in_order(std::array<UseFlag, count>& uses, bool on, Switch enable_shared) {
  IoStatus first = IoStatus::ok;
  for (u64 i = 0; i < count; ++i) {
    const u64 at = on ? i : count - 1 - i;
    const IoStatus status = uses[at].enable(on, [&](bool on) { return enable_shared(at, on); });
    if (status == IoStatus::ok) continue;
    if (first == IoStatus::ok) first = status;
    if (!on) continue;
    ignore(switch_used_parts_in_order(uses, false, enable_shared));
    return status;
  }
  return first;
}

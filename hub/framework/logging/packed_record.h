// A log record without its text: the offset of the text, and the arguments.
//
//   _ksq_os_log_write(&coalescer, 5, text, LogArguments("accel", 7u).bytes());
#pragma once
#include <array>
#include <cstring>
#include <type_traits>

#include "hub/framework/logging/coalescer.h"

// Arguments of a log call: a byte of flags (kHasPointersFlag), the number of arguments, and for each argument its
// kind, size, and its value or address.
template <u32 count>
class LogArguments {
 public:
  template <typename... Values>
  explicit LogArguments(const Values&... values) {
    (add(values), ...);
  }
  const u8* bytes() const { return bytes_.data(); }

 private:
  static constexpr u32 kMaxSize = 2 + sizeof(u64);

  template <typename Value>
  void add(const Value& value) {
    if constexpr (std::is_convertible_v<Value, const char*>) {
      bytes_[0] = kHasPointersFlag;
      return add(kLogString, static_cast<const char*>(value));
    } else if constexpr (std::is_floating_point_v<Value>) {
      return add(kLogScalar, static_cast<double>(value));
    } else {
      static_assert(sizeof(Value) <= sizeof(u64));
      using Stored = std::conditional_t<(sizeof(Value) > 4), u64, u32>;
      add(kLogScalar, (Stored)value);
    }
  }
  template <typename Stored>
  void add(LogItem item, const Stored& value) {
    bytes_[used_] = item;
    bytes_[used_ + 1] = sizeof value;
    std::memcpy(&bytes_[used_ + 2], &value, sizeof value);
    used_ += 2 + sizeof value;
    ++bytes_[1];
  }

  std::array<u8, 2 + count * kMaxSize> bytes_{};
  u32 used_ = 2;
};
template <typename... Values>
LogArguments(const Values&...) -> LogArguments<sizeof...(Values)>;

// Writes a log record. `format` must be in the section of texts, which only the host has. If `coalescer` is null,
// nothing is written.
KSQ_status _ksq_os_log_write(LogCoalescer* coalescer, u8 level, const char* format, const u8* arguments);

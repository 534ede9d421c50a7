// Writes events of the display to the host's trace (kernel/host/kdebug.h): a code and up to four numbers.
#pragma once
#include <array>

#include "display/library/trace_codes.h"
#include "kernel/host/kdebug.h"

template <typename... Values>
void trace(TraceCode code, Values... values) {
  static_assert(sizeof...(values) <= 4);
  if (_ksq_kdebug_is_recording) [[unlikely]]
    _ksq_kdebug_record(static_cast<u32>(code), sizeof...(values), static_cast<u64>(values)...);
}

// Marks the beginning and the end of an operation with two events that have the same numbers.
class TracedScope {
 public:
  template <typename... Values>
  explicit TracedScope(TraceCode begin_code, Values... values)
      : end_code_(static_cast<u32>(begin_code) + 1),
        count_(sizeof...(values)),
        values_{static_cast<u64>(values)...} {
    trace(begin_code, values...);
  }
  ~TracedScope() {
    if (_ksq_kdebug_is_recording) [[unlikely]]
      _ksq_kdebug_record(end_code_, count_, values_[0], values_[1], values_[2], values_[3]);
  }
  TracedScope(const TracedScope&) = delete;

 private:
  const u32 end_code_, count_;
  const std::array<u64, 4> values_;
};

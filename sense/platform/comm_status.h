// Status codes of the sensing modules. `if (!front_end.apply())` is true on failure.
#pragma once
#include "common/io_status.h"

enum class [[nodiscard]] CommStatus : u32{
    ok = 0, failed = 1, bad_argument = 2, wrong_state = 4, not_ready = 5, unsupported = 11,
};

constexpr bool operator!(CommStatus status) { return status != CommStatus::ok; }
// Returns the first error, or success if there is none.
constexpr CommStatus operator|(CommStatus first, CommStatus second) { return !first ? first : second; }
constexpr CommStatus& operator|=(CommStatus& first, CommStatus second) {
  first = first | second;
  return first;
}

constexpr CommStatus ok_if(bool success) { return success ? CommStatus::ok : CommStatus::failed; }
constexpr void ignore(CommStatus) {}

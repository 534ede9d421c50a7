// Patch records: addresses and settings that the host's loader writes into the image before it starts.
#pragma once
#include <algorithm>
#include <cstring>
#include <type_traits>

#include "common/types.h"

template <typename Value>
struct [[gnu::packed]] Patch {
  u32 tag;
  u32 length = sizeof(Value);
  Value value{};

  // The loader may have written a shorter record than expected; missing bytes are read as 0.
  template <typename Result = Value>
  Result read() const {
    if constexpr (std::is_same_v<Result, Value>)
      if (length >= sizeof(Value)) return value;
    Result result{};
    std::memcpy(&result, &value, std::min<std::size_t>(length, sizeof result));
    return result;
  }
};

// Records are contiguous. They are ordered by their group, and within a group in the order in which they are defined.
// The kernel uses the groups 1, 3 and 5, so that an image can place its own records before, between and after them.
#define PATCH_RECORD_IN(group) [[gnu::section("_ksq_patchbay." #group), gnu::used, gnu::aligned(1)]] constinit
#define PATCH_RECORD PATCH_RECORD_IN(6)

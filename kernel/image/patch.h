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

  // The loader may have filled a shorter record than the reader expects: the rest reads zero.
  template <typename Result = Value>
  Result read() const {
    if constexpr (std::is_same_v<Result, Value>)
      if (length >= sizeof(Value)) return value;
    Result result{};
    std::memcpy(&result, &value, std::min<std::size_t>(length, sizeof result));
    return result;
  }
};

// Records lie back to back: by group, then in the order of their definition. The kernel's are groups 1, 3 and 5, so
// that an image can place its own before, between and behind them.
#define PATCH_RECORD_IN(group) [[gnu::section("_ksq_patchbay." #group), gnu::used, gnu::aligned(1)]] constinit
#define PATCH_RECORD PATCH_RECORD_IN(6)

// Patch records: addresses and settings that the host's loader writes into the image before it starts.
#pragma once
#include <algorithm>
#include <cstring>

#include "common/types.h"

template <typename Value>
struct [[gnu::packed]] Patch {
  u32 tag;
  u32 length = sizeof(Value);
  Value value{};

  // The loader may have filled a shorter record than the reader expects: the rest reads zero.
  template <typename Result = Value>
  Result read() const {
    Result result{};
    std::memcpy(&result, &value, std::min<std::size_t>(length, sizeof result));
    return result;
  }
};

// Records lie back to back in the order of their definition.
#define PATCH_RECORD [[gnu::section("_ksq_patchbay"), gnu::used, gnu::no_reorder, gnu::aligned(1)]] constinit

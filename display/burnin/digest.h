// The key of burn-in data that the host keeps: it tells whose data it is, and differs each time.
#pragma once
#include <span>

#include "common/types.h"

struct BicDigestRequest {
  bool cleans_cache = false;  // the key is read without the core
};

constexpr std::size_t kBicDigestSize = 16;

// Of the input, the first 20 bytes count.
void make_bic_digest(const BicDigestRequest& request, std::span<u8, kBicDigestSize> digest,
                     std::span<const u8> input);

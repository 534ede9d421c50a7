// Creates the key that identifies a transfer of burn-in data to the host. It is a hash of the panel's identifier and
// the current time, so each transfer has a different key.
#pragma once
#include <span>

#include "common/types.h"

struct BicDigestOptions {
  bool cleans_cache = false;  // necessary if the key is read from memory by hardware
};

constexpr std::size_t kBicDigestSize = 16;

// Creates a key from a constant text, the current time and the first 20 bytes of the input.
void make_bic_digest(const BicDigestOptions& request, std::span<u8, kBicDigestSize> digest,
                     std::span<const u8> input);

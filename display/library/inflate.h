// Expands what has been compressed with DEFLATE (RFC 1951), without a header around it.
#pragma once
#include <span>
#include <vector>

#include "common/types.h"

std::vector<u8> inflate(std::span<const u8> data, std::size_t size);  // empty: damaged, or of another size

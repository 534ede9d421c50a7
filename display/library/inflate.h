// Decompresses DEFLATE data (RFC 1951) without a header.
#pragma once
#include <span>
#include <vector>

#include "common/types.h"

// Returns an empty vector if the data are damaged or have another size.
std::vector<u8> inflate(std::span<const u8> data, std::size_t size);

// MD5, which protects older data formats against damage.
#pragma once
#include <array>
#include <initializer_list>
#include <span>

#include "common/types.h"

using Md5Digest = std::array<u8, 16>;

Md5Digest md5(std::initializer_list<std::span<const u8>> parts);  // digest of all parts in sequence

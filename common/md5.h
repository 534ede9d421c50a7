// MD5, with which older data are sealed against damage.
#pragma once
#include <array>
#include <initializer_list>
#include <span>

#include "common/types.h"

using Md5Digest = std::array<u8, 16>;

Md5Digest md5(std::initializer_list<std::span<const u8>> parts);  // one after the other

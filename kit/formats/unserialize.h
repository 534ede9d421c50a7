// Reads objects that somebody else has written, see property_format.h.
#pragma once
#include <span>

#include "kit/objects/object.h"

// Null if anything is wrong with them, or if there is not enough memory.
Ref<ZLKObject> ZLKUnserializeBinary(std::span<const std::byte> bytes, bool* lacks_memory = nullptr);

// Null if there is not enough memory.
Ref<ZLKObject> copy_if_possible(std::span<const std::byte> bytes, bool* lacks_memory);

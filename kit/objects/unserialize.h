// Reads objects from data of others, see property_format.h.
#pragma once
#include <span>

#include "kit/objects/object.h"

// Returns null if the data is not valid or memory is exhausted.
Ref<ZLKObject> ZLKUnserializeBinary(std::span<const std::byte> bytes, bool* lacks_memory = nullptr);

// Returns null if memory is exhausted.
Ref<ZLKObject> copy_if_possible(std::span<const std::byte> bytes, bool* lacks_memory);

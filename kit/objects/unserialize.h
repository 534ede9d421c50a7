// Reads objects from data that another processor has sent, see property_format.h.
#pragma once
#include <span>

#include "kit/objects/object.h"

// Returns null if the data is not valid or memory is exhausted.
Ref<ZLKObject> ZLKUnserializeBinary(std::span<const std::byte> bytes, bool* lacks_memory = nullptr);

// Copies the data to an object. Returns null and sets `*lacks_memory` if memory is exhausted.
Ref<ZLKObject> try_to_copy_data(std::span<const std::byte> bytes, bool* lacks_memory);

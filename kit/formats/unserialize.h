// Reads objects that somebody else has written, see property_format.h.
#pragma once
#include <span>

#include "kit/objects/object.h"

Ref<ZLKObject> ZLKUnserializeBinary(std::span<const std::byte> bytes);  // null if anything is wrong with them

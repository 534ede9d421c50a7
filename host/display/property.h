// Objects that the display image exchanges with its host (kit/objects/property_format.h).
#pragma once
#include <span>
#include <string>
#include <vector>

#include "kit/objects/property_format.h"

namespace host {

struct Property {
  PropertyType type;
  u64 number = 0;                 // booleans: 0 or 1
  std::string text;               // also holds the bytes of data objects
  std::vector<Property> members;  // dictionaries: keys and values alternate

  const Property* find(std::string_view key) const;
  const Property& operator[](std::string_view key) const;  // throws if the key is missing
};

// Throws if the object is malformed, or if more bytes follow it and `may_go_on` is false.
Property read_property(std::span<const std::byte> bytes, bool may_go_on = false);
std::string to_text(const Property& property);

}  // namespace host

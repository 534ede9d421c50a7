// Reads objects that the display image sends to its host (kit/objects/property_format.h).
#pragma once
#include <span>
#include <string>
#include <vector>

#include "kit/objects/property_format.h"

namespace host {

struct Property {
  PropertyType type;
  u64 number = 0;                 // 1 for `true`, 0 for `false`
  std::string text;               // also contains the bytes of data objects
  std::vector<Property> members;  // a dictionary contains keys and values alternately

  const Property* find(std::string_view key) const;
  const Property& operator[](std::string_view key) const;  // throws if the key is missing
};

// Throws if the object is malformed, or if `allows_trailing_data` is false and more bytes follow.
Property read_property(std::span<const std::byte> bytes, bool allows_trailing_data = false);
std::string to_text(const Property& property);

}  // namespace host

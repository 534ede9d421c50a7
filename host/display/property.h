// Objects of the display image as it sends and takes them (kit/formats/property_format.h).
#pragma once
#include <span>
#include <string>
#include <vector>

#include "kit/formats/property_format.h"

namespace host {

struct Property {
  PropertyType type;
  u64 number = 0;                 // or 1 for true
  std::string text;               // also the bytes of data
  std::vector<Property> members;  // of a dictionary keys and values in turn

  const Property* find(std::string_view key) const;
  const Property& operator[](std::string_view key) const;  // throws if there is none
};

// Throws if it makes no sense, or if something else follows that may not.
Property read_property(std::span<const std::byte> bytes, bool may_go_on = false);
std::string to_text(const Property& property);

}  // namespace host

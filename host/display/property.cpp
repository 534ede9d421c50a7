#include "host/display/property.h"

#include <algorithm>
#include <stdexcept>

#include "common/reader.h"
#include "host/text.h"

namespace host {
namespace {
Property read_object(Reader& reader) {
  const PropertyTag tag{reader.read<u32>()};
  const u32 size = tag.size;
  Property object{PropertyType(+tag.type)};
  switch (object.type) {
    case kPropertyBoolean: object.number = size; break;
    case kPropertyNumber: object.number = reader.read<u64>(); break;
    case kPropertyString:
    case kPropertyData: {
      const auto text = reader.read_bytes(size);
      object.text.assign(reinterpret_cast<const char*>(text.data()), text.size());
      (void)reader.read_bytes((4 - size % 4) % 4);
      break;
    }
    case kPropertyDictionary:
    case kPropertyArray:
      for (u32 i = 0; i < size * (object.type == kPropertyDictionary ? 2 : 1) && !reader.failed(); ++i)
        object.members.push_back(read_object(reader));
      break;
    default: throw std::runtime_error(print("an object has the unknown type %u", u32{object.type}));
  }
  return object;
}
}  // namespace

Property read_property(std::span<const std::byte> bytes, bool allows_trailing_data) {
  Reader reader(bytes);
  if (reader.read<u32>() != kPropertySignature) throw std::runtime_error("an object lacks its signature");
  Property object = read_object(reader);
  if (reader.failed() || (reader.remaining() && !allows_trailing_data))
    throw std::runtime_error(print("an object does not fit its record of %zu bytes", bytes.size()));
  return object;
}

const Property* Property::find(std::string_view key) const {
  for (std::size_t i = 0; i + 1 < members.size(); i += 2)
    if (members[i].text == key) return &members[i + 1];
  return nullptr;
}
const Property& Property::operator[](std::string_view key) const {
  if (const auto* const value = find(key)) return *value;
  throw std::runtime_error("the dictionary has no key " + std::string(key));
}

std::string to_text(const Property& property) {
  const auto join = [&](const char* open, const char* close) {
    std::string text = open;
    for (std::size_t i = 0; i < property.members.size(); ++i) {
      const bool is_value = property.type == kPropertyDictionary && i % 2;
      if (i > 0) text += is_value ? ": " : ", ";
      text += to_text(property.members[i]);
    }
    return text + close;
  };
  switch (property.type) {
    case kPropertyBoolean: return property.number ? "yes" : "no";
    case kPropertyNumber: return std::to_string(property.number);
    case kPropertyData: return print("%zu bytes", property.text.size());
    case kPropertyDictionary: return join("{", "}");
    case kPropertyArray: return join("[", "]");
    default: return property.text;
  }
}

}  // namespace host

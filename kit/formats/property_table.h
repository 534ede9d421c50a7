// Tables of constant properties. ZLKDictionary::initWithObjects creates dictionaries from them when they are needed.
//
//   constexpr Property kClock[] = {{"frequency", 24'000'000}, {"name", "video"}};
//   constexpr Property kProperties[] = {{"cache-size", NumberAsData(512u)}, {"clock", kClock}};
#pragma once
#include <array>
#include <bit>
#include <concepts>
#include <span>
#include <type_traits>

#include "kit/objects/collections.h"

// A number that is stored as data, with the size of its type: {"cache-size", NumberAsData(512u)}
struct NumberAsData {
  template <std::integral Value>
  constexpr explicit NumberAsData(Value value) : value(value), size(sizeof value) {}
  u64 value;
  u8 size;
};

// Converts a record to data: {"window", to_zlk_data(kWindow)}.
template <typename Record>
constexpr auto to_zlk_data(const Record& record) {
  return std::bit_cast<std::array<std::byte, sizeof(Record)>>(record);
}

struct Property;
// An array as the value of a single property. The keys of its elements are ignored.
struct PropertyList {
  std::span<const Property> values;
};
// A table that is stored as data, in the host's format
struct SerializedTable {
  std::span<const Property> table;
};

struct Property {
  enum Kind : u8 { kNumber, kBoolean, kText, kData, kNumberAsData, kTable, kList, kSerializedTable };

  template <std::integral Value>
  constexpr Property(const char* key, Value value)
      : key(key), kind(std::same_as<Value, bool> ? kBoolean : kNumber), value(static_cast<u64>(value)) {}
  template <typename Enum>
  requires std::is_enum_v<Enum>
  constexpr Property(const char* key, Enum value) : Property(key, static_cast<u64>(value)) {}
  constexpr Property(const char* key, NumberAsData word)
      : key(key), kind(kNumberAsData), size(word.size), value(word.value) {}
  constexpr Property(const char* key, const char* text) : key(key), kind(kText), text(text) {}
  constexpr Property(const char* key, std::span<const std::byte> data) : key(key), kind(kData), data(data) {}
  constexpr Property(const char* key, std::span<const Property> table)
      : key(key), kind(kTable), table(table) {}
  constexpr Property(const char* key, PropertyList list) : key(key), kind(kList), table(list.values) {}
  constexpr Property(const char* key, SerializedTable stored)
      : key(key), kind(kSerializedTable), table(stored.table) {}

  const char* key;
  Kind kind;
  u8 size = 0;  // size in bytes of a number that is stored as data
  u64 value = 0;
  const char* text = nullptr;
  std::span<const std::byte> data{};
  std::span<const Property> table{};
};

// The numbers 0 and 1 are the same objects as false and true, so the host reads them as booleans.
inline Ref<ZLKNumber> make_number_or_boolean(u64 value) {
  return value > 1 ? ZLKNumber::withNumber(value) : Ref<ZLKNumber>(zlk_boolean(value != 0));
}

// What starts when a service registers. A file that defines a service says so, and no other file is touched:
//
//   constexpr Property kProperties[] = {{"endpoint", Node::system_endpoint}, {"cache-size", 512}};
//   constinit ZLKPowerLogService power_log;
//   TABLE_RECORD(_zlk_sys_drv) ZLKDriverRecord driver =
//       static_service(power_log, Node::power_log, "powerlog-service", Node::system_endpoint, kProperties);
//
// A driver that makes its services as it finds something to drive brings functions of its own. A provider is named by
// its node: whoever stands below one that is not there does not start.
#pragma once
#include <concepts>
#include <span>

#include "kernel/boot/table.h"
#include "kit/services/service.h"
#include "kit/services/tree.h"

// A number that a property holds as data, in as many bytes as it has: {"cache-size", DataWord(512u)}.
struct DataWord {
  template <std::integral Value>
  constexpr explicit DataWord(Value value) : value(value), size(sizeof value) {}
  u64 value;
  u8 size;
};

struct Property {
  enum Kind : u8 { kNumber, kBoolean, kText, kData, kDataWord, kTable };

  template <std::integral Value>
  constexpr Property(const char* key, Value value)
      : key(key), kind(std::same_as<Value, bool> ? kBoolean : kNumber), value(static_cast<u64>(value)) {}
  constexpr Property(const char* key, Node node) : key(key), kind(kNumber), value(static_cast<u64>(node)) {}
  constexpr Property(const char* key, DataWord word)
      : key(key), kind(kDataWord), size(word.size), value(word.value) {}
  constexpr Property(const char* key, const char* text) : key(key), kind(kText), text(text) {}
  constexpr Property(const char* key, std::span<const std::byte> data) : key(key), kind(kData), data(data) {}
  constexpr Property(const char* key, std::span<const Property> table)
      : key(key), kind(kTable), table(table) {}

  const char* key;
  Kind kind;
  u8 size = 0;  // of a data word
  u64 value = 0;
  const char* text = nullptr;
  std::span<const std::byte> data{};
  std::span<const Property> table{};
};
Ref<ZLKDictionary> make_dictionary(std::span<const Property> properties);

struct ZLKDriverRecord {
  Node place;            // they are tried in this order
  const char* category;  // of each, the driver with the best score starts
  u32 (*match)(ZLKService& provider, const ZLKDriverRecord& record);  // a score, or 0: not for this one
  Ref<ZLKService> (*start)(ZLKService& provider,
                           const ZLKDriverRecord& record);  // null: the next best is tried

  // Of a service that exists from the start.
  ZLKService* service = nullptr;
  Node provider = Node::root;
  std::span<const Property> properties{};

  u64 category_number = 0;  // what the host is told instead of the category's name
};

u32 _driver_match(ZLKService& provider, const ZLKDriverRecord& record);
Ref<ZLKService> _driver_start(ZLKService& provider, const ZLKDriverRecord& record);

constexpr ZLKDriverRecord static_service(ZLKService& service, Node node, const char* name, Node provider,
                                         std::span<const Property> properties = {}) {
  return {node, name, _driver_match, _driver_start, &service, provider, properties};
}

// Publishes properties of the display in the host's registry:
//
//   publish_named_os_dictionary("GXVDisplayRefresh", limits.get());
//
// A null pointer publishes the key without a value. Until the host's driver has started, values are stored and sent
// later. The functions return 0 if the host could not accept the value.
#pragma once
#include <initializer_list>

#include "display/protocol/status.h"
#include "display/registry/containers.h"
#include "kit/objects/collections.h"

#define PUBLICATION(operation, Key, Value, ...) u32 operation(const Key* key, const Value* value);
#include "display/registry/publications.inc"
#undef PUBLICATION
u32 publish_named_u32(const char* key, u32 value);
GXVStatus publish_dictionary(const OSDictionary* dictionary);  // replaces all published properties

// Publishes several numbers in one dictionary. Each number has the width of its type.
struct NamedNumber {
  template <typename Value>
  constexpr NamedNumber(const char* key, Value value)
      : key(key), value(static_cast<u64>(value)), bits(8 * sizeof value) {}
  const char* key;
  u64 value;
  u32 bits;
};
void publish_dictionary(const char* name, std::initializer_list<NamedNumber> entries);

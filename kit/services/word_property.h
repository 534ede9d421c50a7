// Numbers that a node of the built-in tree keeps as data, little-endian and as long as they need to be. They are looked
// for at the service, then at its providers.
#pragma once
#include <optional>

#include "kit/services/service.h"

std::optional<u32> find_word(const ZLKService& service, const char* key);
inline u32 find_word(const ZLKService& service, const char* key, u32 otherwise) {
  return find_word(service, key).value_or(otherwise);
}
inline bool find_flag(const ZLKService& service, const char* key) {
  return find_word(service, key, 0) & 0xFF;
}

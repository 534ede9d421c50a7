#include "display/registry/config.h"

#include <algorithm>

#include "kit/services/service.h"

std::vector<u8> read_config_data(const char* key) {
  const auto data = _ZLKDynamicCast<ZLKData>(display_service().searchProperty(ZLKString(key)));
  if (!data) return {};
  const auto* const bytes = reinterpret_cast<const u8*>(data->getBytesNoCopy());
  return {bytes, bytes + data->getLength()};
}

u32 read_config_number(const char* key, const char* entry, u32 default_value) {
  const auto dictionary = _ZLKDynamicCast<ZLKDictionary>(display_service().searchProperty(ZLKString(key)));
  const auto* const number = dictionary ? _ZLKDynamicCast<ZLKNumber>(dictionary->getObject(entry)) : nullptr;
  return number ? static_cast<u32>(number->getValue()) : default_value;
}

u32 read_config_u32_array(const char* key, std::span<u32> values) {
  const std::vector<u8> data = read_config_data(key);
  const std::size_t size = std::min(values.size_bytes(), data.size());
  std::ranges::copy_n(data.data(), size, reinterpret_cast<u8*>(values.data()));
  return static_cast<u32>(size / sizeof(u32));
}

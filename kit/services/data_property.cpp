#include "kit/services/data_property.h"

#include <algorithm>

Ref<ZLKData> find_data(const ZLKService& service, const char* key) {
  return _ZLKDynamicCast<ZLKData>(service.searchProperty(ZLKString(key)));
}

std::optional<u32> find_u32(const ZLKService& service, const char* key) {
  const auto value = service.searchProperty(ZLKString(key));
  if (const auto* const number = _ZLKDynamicCast<ZLKNumber>(value.get()))
    return static_cast<u32>(number->getValue());
  const auto* const data = _ZLKDynamicCast<ZLKData>(value.get());
  if (!data || data->getLength() == 0) return std::nullopt;
  u32 word = 0;
  std::memcpy(&word, data->getBytesNoCopy(), std::min<std::size_t>(data->getLength(), sizeof word));
  return word;
}

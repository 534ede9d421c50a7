#include "kit/formats/property_table.h"

#include "common/bytes.h"
#include "kit/log.h"
#include "kit/objects/serialize.h"

namespace {
Ref<ZLKObject> make_value(const Property& property);

Ref<ZLKArray> make_array(std::span<const Property> values) {
  const auto array = ZLKArray::withCapacity(values.size());
  for (const Property& value : values) array->setObject(make_value(value));
  return array;
}

Ref<ZLKData> make_serialized_data(std::span<const Property> table) {
  auto output = ZLKSerialize::binarySerializer();
  const bool is_whole = ZLKDictionary::initWithObjects(table)->serialize(output);
  ZLK_ASSERT(is_whole, "is_whole");
  return ZLKData::withBytes(output.bytes());
}

Ref<ZLKObject> make_value(const Property& property) {
  switch (property.kind) {
    case Property::kNumber: return make_number_or_boolean(property.value);
    case Property::kBoolean: return zlk_boolean(property.value);
    case Property::kText: return ZLKString::withCStringNoCopy(property.text);
    case Property::kData: return ZLKData::withBytesNoCopy(property.data);
    case Property::kNumberAsData: return ZLKData::withBytes(bytes_of(property.value).first(property.size));
    case Property::kTable: return ZLKDictionary::initWithObjects(property.table);
    case Property::kList: return make_array(property.table);
    case Property::kSerializedTable: return make_serialized_data(property.table);
  }
  return nullptr;
}
}  // namespace

Ref<ZLKDictionary> ZLKDictionary::initWithObjects(std::span<const Property> properties) {
  const auto dictionary = ZLKDictionary::withCapacity(properties.size() + 2);
  for (const Property& property : properties) dictionary->setObject(property.key, make_value(property));
  return dictionary;
}

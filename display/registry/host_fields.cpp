#include "display/registry/host_fields.h"

#include "display/library/log.h"
#include "kernel/crash.h"
#include "kit/objects/serialize.h"

void HostRecordField<OSArray>::write(Type& field, const OSArray& value) {
  if (!OSEncodeArray(field, value)) KSQ_abort("OSArray serialization failed [%p] [%p]", &field, &value);
}
void HostRecordField<OSDictionary>::write(Type& field, const OSDictionary& value) {
  if (!OSEncodeDictionary(field, value))
    KSQ_abort("OSDictionary serialization failed [%p] [%p]", &field, &value);
}

void HostRecordField<ZLKArray>::write(Type& field, const ZLKObject& value) {
  auto output = ZLKSerialize::binarySerializerWithBuffer(std::as_writable_bytes(std::span(field)));
  if (!const_cast<ZLKObject&>(value).serialize(output)) log_error("GXV: failed to serialize ZLKArray\n");
}

Ref<OSObject> to_display_object(const ZLKObject* object) {
  if (const auto* const number = _ZLKDynamicCast<ZLKNumber>(object))
    return OSNumber::withNumber(number->getValue(), 64);
  if (const auto* const string = _ZLKDynamicCast<ZLKString>(object))
    return OSString::withCString(string->getCStringNoCopy());
  if (const auto* const dictionary = _ZLKDynamicCast<ZLKDictionary>(object)) {
    const auto converted = make<OSDictionary>();
    for (const auto& [key, value] : *dictionary)
      if (const auto* const name = _ZLKDynamicCast<ZLKString>(key.get()))
        if (auto member = to_display_object(value.get()))
          converted->setObject(name->getCStringNoCopy(), std::move(member));
    return converted;
  }
  if (const auto* const array = _ZLKDynamicCast<ZLKArray>(object)) {
    const auto converted = make<OSArray>();
    for (const auto& value : *array)
      if (auto member = to_display_object(value.get())) converted->append(std::move(member));
    return converted;
  }
  return nullptr;
}

#include "display/registry/publications.h"

#include <memory>

#include "display/link/link.h"
#include "display/registry/host_fields.h"
#include "display/registry/host_services.h"

namespace {
template <u32 selector, typename Value>
u32 publish(const char* key, const Value* value) {
  if (!link_calls_allowed) return HostServices::instance().framebuffer->set(key, to_display_object(value));
  if constexpr (Text<Value>) {
    return call_host(driver_calls::publish_text<selector>, key, value ? text_of(value) : "");
  } else {
    using Field = typename HostRecordField<Value>::Type;
    const auto field = std::make_unique<Field>();  // too large for the stack
    if (value) HostRecordField<Value>::write(*field, *value);
    return call_host(driver_calls::publish_object<selector, HostRecordFieldParameter<Field>>, key, *field,
                     value == nullptr);
  }
}
}  // namespace

#define PUBLICATION(operation, Key, Value, selector) \
  u32 operation(const Key* key, const Value* value) { return publish<selector>(text_of(key), value); }
#include "display/registry/publications.inc"
#undef PUBLICATION

u32 publish_named_u32(const char* key, u32 value) {
  if (link_calls_allowed) return call_host(driver_calls::publish_number, key, value);
  return HostServices::instance().framebuffer->set(key, OSNumber::withNumber(value, 32));
}

GXVStatus publish_dictionary(const OSDictionary* dictionary) {
  if (!link_calls_allowed)
    return dictionary ? HostServices::instance().framebuffer->set_all_properties(*dictionary) : GXV_OK;
  const auto field = std::make_unique<EncodedObject>();
  if (dictionary) HostRecordField<OSDictionary>::write(*field, *dictionary);
  return host_error_to_gxv_status(
      call_host(driver_calls::publish_dictionary, *field, dictionary == nullptr).code);
}

void publish_dictionary(const char* name, std::initializer_list<NamedNumber> entries) {
  const auto dictionary = make<OSDictionary>();
  for (const auto& [key, value, bits] : entries)
    dictionary->setObject(key, OSNumber::withNumber(value, bits));
  publish_named_os_dictionary(name, dictionary.get());
}

#include "display/registry/service_proxy.h"

#include <algorithm>
#include <memory>

#include "display/link/link.h"
#include "display/registry/host_fields.h"
#include "kernel/crash.h"

std::optional<u64> UPIOSvcProxy::read(NumberKind kind, const char* key) const {
  if (link_calls_allowed) {
    u64 long_word = 0;
    u32 word = 0;
    const u32 status = kind == kU64
                           ? call_host(driver_calls::read_u64, service, key, InOut<u64>{&long_word}, false)
                           : call_host(driver_calls::read_u32, service, key, InOut<u32>{&word}, false);
    return status ? std::nullopt : std::optional<u64>(long_word + word);
  }
  const LockGuard lock(lock_);
  for (const StoredNumber& each : numbers_)
    if (each.kind == kind && each.key == key) return each.value;
  return std::nullopt;
}

void UPIOSvcProxy::write(NumberKind kind, const char* key, u64 value) {
  if (link_calls_allowed) {
    send({kind, key, value});
    return;
  }
  const LockGuard lock(lock_);
  for (StoredNumber& each : numbers_)
    if (each.kind == kind && each.key == key) {
      each.value = value;
      return;
    }
  numbers_.push_back({kind, key, value});
}

void UPIOSvcProxy::send(const StoredNumber& number) const {
  const HostRegistryKey key(number.key.c_str());
  const u32 word = static_cast<u32>(number.value);
  switch (number.kind) {
    case kUntyped: call_host(driver_calls::write_plain, service, key, word); return;
    case kU32: call_host(driver_calls::write_u32, service, key, word); return;
    case kU64: call_host(driver_calls::write_u64, service, key, number.value); return;
    case kBoolean: call_host(driver_calls::write_flag, service, key, word); return;
  }
}

std::vector<u8> UPIOSvcProxy::get_property(const char* key) const {
  if (!link_calls_allowed) return {};
  const auto found = std::make_unique<HostPropertyData>();
  const u32 size = call_host(driver_calls::read_data, service, key, sizeof(HostPropertyData), 0, *found);
  if (size > found->size())
    KSQ_abort("%s: data: out_args.data_size (%u) > out_args.data[] count (%zu)", __func__, size,
              found->size());
  return {found->begin(), found->begin() + size};
}

namespace {
template <u32 selector, typename Value>
u32 write_object(u32 service, const char* key, const OSObject& object) {
  using Field = typename HostRecordField<Value>::Type;
  const auto field = std::make_unique<Field>();
  HostRecordField<Value>::write(*field, static_cast<const Value&>(object));
  return call_host(driver_calls::write_object<selector, HostRecordFieldParameter<Field>>, service, key,
                   *field, false);
}

// Sends an object to the host. Each type of object has its own call. Objects that were stored before the host's driver
// started need other calls than later ones, so the codes of the calls are template arguments.
template <u32 array, u32 dictionary, u32 number, u32 boolean, u32 string>
u32 send_object(u32 service, const char* key, const OSObject& object) {
  switch (object.type_tag()) {
    case 'OSAR': return write_object<array, OSArray>(service, key, object);
    case 'OSDI': return write_object<dictionary, OSDictionary>(service, key, object);
    case 'OSNU': return write_object<number, OSNumber>(service, key, object);
    case 'OSBO': return write_object<boolean, OSBoolean>(service, key, object);
    default:
      return call_host(driver_calls::write_text<string>, service, key,
                       static_cast<const OSString&>(object).text.c_str());
  }
}
}  // namespace

u32 UPIOSvcProxy::set(const char* key, Ref<OSObject> object) {
  if (!object) return 0;
  if (link_calls_allowed) return send_object<'D417', 'D418', 'D419', 'D420', 'D421'>(service, key, *object);
  const LockGuard lock(lock_);
  objects_.push_back({key, std::move(object)});
  return 0;
}

GXVStatus UPIOSvcProxy::set_all_properties(const OSDictionary& objects) {
  if (link_calls_allowed) return GXV_ERROR;
  const LockGuard lock(lock_);
  objects_ = objects.entries;
  return GXV_OK;
}

u32 UPIOSvcProxy::set_number(const char* key, u32 value) {
  if (link_calls_allowed) return call_host(driver_calls::write_named_number, service, key, value);
  return set(key, OSNumber::withNumber(value, 32));
}

void UPIOSvcProxy::remove(const char* key) {
  if (link_calls_allowed) {
    call_host(driver_calls::remove_object, service, key);
    return;
  }
  const LockGuard lock(lock_);
  std::erase_if(objects_, [key](const auto& entry) { return entry.key == key; });
}

u64 UPIOSvcProxy::clock_rate(u32 index) const {
  constexpr u64 kDefault[] = {48'000'000, 24'000'000};
  if (link_calls_allowed) return call_host(driver_calls::clock_rate, service, index);
  return index < std::size(kDefault) ? kDefault[index] : 0;
}
GXVStatus UPIOSvcProxy::request(u32 first, u32 second) const {
  if (!link_calls_allowed) return GXV_NOT_READY;
  return host_error_to_gxv_status(call_host(driver_calls::request_service, service, first, second).code);
}
GXVStatus UPIOSvcProxy::exchange_value(u32 selector, u32* value) const {
  if (!link_calls_allowed) return GXV_NOT_READY;
  u32 none = 0;
  const InOut<u32> place{value ? value : &none};
  return host_error_to_gxv_status(
      call_host(driver_calls::exchange_with_service, service, selector, place, value == nullptr, 0).code);
}

std::array<u32, 6> UPIOSvcProxy::find_object(u32 selector, u32 argument) const {
  if (!link_calls_allowed) return {};
  return call_host(driver_calls::find_object, service, selector, argument, 0);
}

void UPIOSvcProxy::replay() {
  std::vector<StoredNumber> numbers;
  std::vector<OSDictionary::Entry> objects;
  {
    const LockGuard lock(lock_);
    std::swap(numbers, numbers_);
    std::swap(objects, objects_);
  }
  for (const StoredNumber& number : numbers) send(number);
  for (const auto& [key, object] : objects)
    send_object<'D412', 'D413', 'D414', 'D415', 'D416'>(service, key.c_str(), *object);
}

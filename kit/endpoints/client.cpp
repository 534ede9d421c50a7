#include "kit/endpoints/client.h"

#include <algorithm>
#include <memory>

#include "common/reader.h"
#include "kit/endpoints/endpoint.h"
#include "kit/log.h"
#include "kit/objects/memory.h"
#include "kit/objects/serialize.h"
#include "kit/objects/unserialize.h"

namespace {
constexpr std::size_t kMaxKeyLength = 63;

// Reads a key up to its terminating zero, if there is one. Returns null if the key is empty or too long.
Ref<ZLKString> read_key(Bytes text) {
  const auto length = static_cast<std::size_t>(std::ranges::find(text, std::byte{}) - text.begin());
  if (length == 0 || length > kMaxKeyLength) return nullptr;
  return ZLKString::withCStringLength(reinterpret_cast<const char*>(text.data()), length);
}

void reply_with_value(const ZLKCommand& command, const Ref<ZLKObject>& value) {
  if (const auto data = _ZLKDynamicCast<ZLKData>(value)) {
    command.reply(IoStatus::ok, data->bytes());
    return;
  }
  if (const auto text = _ZLKDynamicCast<ZLKString>(value)) {
    command.reply(IoStatus::ok, std::as_bytes(std::span(text->getCStringNoCopy(), text->getLength() + 1)));
    return;
  }
  if (const auto number = _ZLKDynamicCast<ZLKNumber>(value)) {
    const u64 word = number->getValue();
    command.reply(IoStatus::ok, bytes_of(word));
    return;
  }
  command.reply(IoStatus::unsupported);
}

void reply_with_object(const ZLKCommand& command, const Ref<ZLKObject>& value) {
  if (!value) {
    command.reply(IoStatus::bad_argument);
    return;
  }
  auto output = ZLKSerialize::binarySerializer();
  const bool is_whole =
      value->serialize(output) && (!command.response_size || output.bytes().size() <= command.response_size);
  if (is_whole)
    command.reply(IoStatus::ok, output.bytes());
  else
    command.reply(IoStatus::error);
}

struct PropertySetting {
  Ref<ZLKObject> key, value;
  IoStatus status = IoStatus::bad_argument;
};
PropertySetting read_setting(u16 type, Bytes payload) {
  Reader reader(payload);
  const u32 number = reader.read<u32>();
  Ref<ZLKObject> key;
  if (type == kSetNumberedProperty)
    key = ZLKNumber::withNumber(number);
  else
    key = read_key(reader.read_bytes(number));
  const Bytes data = reader.read_bytes(reader.remaining());
  if (!key || reader.failed() || data.empty()) return {};
  bool lacks_memory = false;
  const Ref<ZLKObject> value = type == kSetPropertyObject ? ZLKUnserializeBinary(data, &lacks_memory)
                                                          : try_to_copy_data(data, &lacks_memory);
  if (lacks_memory) return {.status = IoStatus::no_memory};
  return value ? PropertySetting{key, value, IoStatus::ok} : PropertySetting{};
}
}  // namespace

bool ZLKEndpointInterfaceClientBase::start(ZLKService* provider) {
  ZLKService::start(provider);
  const auto wanted = ZLKDictionary::create();
  if (const auto name = _ZLKDynamicCast<ZLKString>(searchProperty(ZLKString("endpoint-name"))))
    wanted->setObject("name", name);
  else if (const auto node = _ZLKDynamicCast<ZLKNumber>(searchProperty(ZLKString("endpoint"))))
    wanted->setObject("VLKO,phandle", node);
  createInterface(wanted);
  return true;
}

void ZLKEndpointInterfaceClientBase::createInterface(Ref<ZLKDictionary> matching_properties) {
  ZLK_ASSERT(matching_properties, "matching_properties", "matching props is null");
  matching_properties_ = std::move(matching_properties);
  endpoints_ = addNotification(ZLKServiceNotification::registered,
                               [this](ZLKService& service) { open_matching_session(service); });
}

// Also ends the session with the host, which would otherwise stay open.
void ZLKEndpointInterfaceClientBase::willTerminate(ZLKService*) {
  if (endpoints_) endpoints_->remove();
  if (const auto open = session()) destroyEndpointInterface(*open);
}

void ZLKEndpointInterfaceClientBase::open_matching_session(ZLKService& service) {
  if (!_ZLKDynamicCast<ZLKEndpoint>(&service) || matching_properties_->getCount() == 0) return;
  for (const auto& [key, value] : *matching_properties_) {
    const auto its = service.getProperty(*key);
    if (!its || !its->isEqualTo(*value)) return;
  }
  // If an endpoint registers while this client starts, the client is notified twice.
  if (__atomic_fetch_add(&notifications_, 1, __ATOMIC_ACQ_REL)) return;
  if (openInterface(service, _ZLKDynamicCast<ZLKDictionary>(searchProperty(ZLKString("ep-if-properties")))) ==
      IoStatus::ok) {
    // If the client was terminated meanwhile, `willTerminate` may not have seen the session.
    const auto opened = session();
    if (opened && state() & kInactive) destroyEndpointInterface(*opened);
    return;
  }
  const bool was_notified_again = __atomic_exchange_n(&notifications_, 0, __ATOMIC_ACQ_REL) > 1;
  zlk_log(kLogErrors, "[%s:#%u] Failed to init EP interface", class_name(), getInstanceNumber());
  if (was_notified_again) open_matching_session(service);  // the host has connected again meanwhile
}

IoStatus ZLKEndpointInterfaceClientBase::openInterface(ZLKService& service, Ref<ZLKDictionary> properties) {
  auto& endpoint = static_cast<ZLKEndpoint&>(service);
  const auto created = endpoint.createInterface(properties);
  if (!created) {
    zlk_log_error("Failed to create EP interface", 0);
    return IoStatus::error;
  }
  {
    const LockGuard lock(lock_);
    session_ = created;
  }
  if (created->open(*this, properties.get())) return IoStatus::ok;
  zlk_log_error("Failed to open EP interface", 0);
  endpoint.destroyInterface(*created);
  const LockGuard lock(lock_);
  session_ = nullptr;
  return IoStatus::error;
}

Ref<ZLKEndpointInterface> ZLKEndpointInterfaceClientBase::session() const {
  const LockGuard lock(lock_);
  return session_;
}

void ZLKEndpointInterfaceClientBase::destroyEndpointInterface(ZLKEndpointInterface& session) {
  const Ref<ZLKEndpointInterface> held(&session);
  log_lifecycle("destroyEndpointInterface");
  session.close(*this);
  const auto endpoint = _ZLKDynamicCast<ZLKEndpoint>(session.getProvider());
  // Client and connection may end at the same time, so the endpoint may already be gone.
  ZLK_ASSERT(endpoint || session.state() & kInactive, "endpoint", "ep interface provider error");
  if (endpoint) endpoint->destroyInterface(session);
  {
    const LockGuard lock(lock_);
    session_ = nullptr;
  }
  __atomic_store_n(&notifications_, 0, __ATOMIC_RELEASE);
}

void ZLKEndpointInterfaceClientBase::handleNotification(ZLKEndpointInterface& session, SessionEvent event) {
  log_lifecycle("handleNotification %#x", static_cast<u32>(event));
  if (event == SessionEvent::terminated) destroyEndpointInterface(session);
}

Ref<ZLKObject> ZLKEndpointInterfaceClientBase::getProperty(const ZLKObject& key,
                                                           const ZLKService* requester) const {
  return requester == this ? getProvider()->getProperty(key, requester)
                           : ZLKService::getProperty(key, requester);
}

IoStatus ZLKEndpointInterfaceClientBase::setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value,
                                                     const ZLKService* requester) {
  if (requester == this) return getProvider()->setProperty(std::move(key), std::move(value), requester);
  return ZLKService::setProperty(std::move(key), std::move(value), requester);
}

void ZLKEndpointInterfaceClientBase::handleCommand(ZLKEndpointInterface&, const ZLKCommand& command,
                                                   Bytes payload) {
  switch (command.type) {
    case kGetNumberedProperty: {
      if (payload.size() != sizeof(u32)) {
        command.reply(IoStatus::bad_argument);
        return;
      }
      const auto value = _ZLKDynamicCast<ZLKData>(getProperty(ZLKNumber(Reader(payload).read<u32>()), this));
      if (!value) {
        command.reply(IoStatus::unsupported);
        return;
      }
      command.reply(IoStatus::ok, value->bytes());
      return;
    }
    case kGetNamedProperty:
    case kGetPropertyObject: {
      const auto key = read_key(payload);
      if (!key) {
        command.reply(IoStatus::bad_argument);
        return;
      }
      const auto value = getProperty(*key, this);
      if (command.type == kGetNamedProperty) {
        reply_with_value(command, value);
        return;
      }
      reply_with_object(command, value);
      return;
    }
    case kSetNumberedProperty:
    case kSetNamedProperty:
    case kSetPropertyObject: {
      const auto [key, value, status] = read_setting(command.type, payload);
      command.reply(status == IoStatus::ok ? setProperty(key, value, this) : status);
      return;
    }
    default: handle_service_command(command, payload); return;
  }
}

void ZLKEndpointInterfaceClientBase::handle_service_command(const ZLKCommand& command, Bytes payload) {
  constexpr std::size_t kDefaultAnswer = 512;
  const std::size_t capacity = command.response_size ? command.response_size : kDefaultAnswer;
  const std::unique_ptr<std::byte[]> answer(
      zlk_has_memory_for(capacity) ? new (std::nothrow) std::byte[capacity]() : nullptr);
  if (!answer) {
    command.reply(IoStatus::no_memory);
    return;
  }
  std::size_t length = capacity;
  const IoStatus status = handleCommandWithResponse(command.type, payload, answer.get(), length);
  command.reply(status, {answer.get(), std::min(length, capacity)});
}

IoStatus ZLKEndpointInterfaceClientBase::handleCommandWithResponse(u32, Bytes, std::byte*,
                                                                   std::size_t& length) {
  length = 0;
  return IoStatus::unsupported;
}

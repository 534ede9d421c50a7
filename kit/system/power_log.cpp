#include "kit/system/power_log.h"

#include "common/reader.h"
#include "kit/log.h"
#include "kit/objects/serialize.h"
#include "kit/services/driver.h"

bool ZLKPowerLogService::start(ZLKService* provider) {
  ZLKService::start(provider);
  setPropertyByName("service-up", ZLKFalse());
  if (const auto size = _ZLKDynamicCast<ZLKData>(getPropertyByName("cache-size"));
      size && size->getLength() >= 4)
    cache_size_ = Reader(size->bytes()).read<u32>();
  cache_.reserve(cache_size_);
  setPropertyByName("debug", ZLKSerializer::withCallback(
                                 [this](ZLKSerialize& output) { return write_debug_state(output); }));
  posted_ = make<ZLKAsyncEventSource>();
  ignore(getWorkloop()->addEventSource(posted_));
  registerService();
  return true;
}

void ZLKPowerLogService::post(Ref<ZLKDictionary> event) {
  ignore(posted_->enqueue([this, event] { ignore(log(*event)); }));
}

void ZLKPowerLogService::message(u32 type, u64 argument, ZLKService& sender) {
  if (type != kPowerLogConnectionChanged) {
    ZLKService::message(type, argument, sender);
    return;
  }
  const bool is_up = getWorkloop()->runAction([&] {
    const PowerLogConnectionChange change{argument};
    if (change == PowerLogConnectionChange::connected) is_connected_ = true;
    if (change == PowerLogConnectionChange::disconnected) is_connected_ = false;
    if (is_connected_) flush();
    return is_connected_;
  });
  setPropertyByName("service-up", zlk_boolean(is_up));
  send_to_all(kClients, type, argument);
}

IoStatus ZLKPowerLogService::log(ZLKDictionary& event) {
  ++events_;
  if (!cache_size_ && !is_connected_) {
    zlk_log_error();
    return IoStatus::offline;
  }
  auto output = ZLKSerialize::binarySerializer();
  if (!event.serialize(output)) {
    zlk_log_error();
    return IoStatus::no_memory;
  }
  const Bytes bytes = output.bytes();
  if (!cache_size_) return deliver(bytes);
  const u32 length = static_cast<u32>(bytes.size());
  if (cache_.size() + sizeof length + length > cache_size_) return IoStatus::no_memory;
  for (const Bytes part : {bytes_of(length), bytes}) cache_.insert(cache_.end(), part.begin(), part.end());
  if (is_connected_) flush();
  return IoStatus::ok;
}

IoStatus ZLKPowerLogService::deliver(Bytes event) {
  IoStatus status = IoStatus::ok;
  const auto post = [&](ZLKService& user) {
    auto* const client = _ZLKDynamicCast<ZLKPowerLogClientInterface>(&user);
    if (!client) return;
    status = client->postEvent(event);
    deliveries_ += status == IoStatus::ok;
  };
  applyToRelations(post, kClients);
  return status;
}

// Events that don't fit in the ring stay in the cache.
void ZLKPowerLogService::flush() {
  Reader reader(cache_);
  std::size_t kept = reader.remaining();
  while (reader.remaining()) {
    if (deliver(reader.read_bytes(reader.read<u32>())) == IoStatus::overrun) break;
    kept = reader.remaining();
  }
  cache_.erase(cache_.begin(), cache_.end() - static_cast<std::ptrdiff_t>(kept));
}

bool ZLKPowerLogService::write_debug_state(ZLKSerialize& output) const {
  constexpr u32 kShown = 16384;
  const auto debug = ZLKDictionary::create();
  debug->setObject("event-count", ZLKNumber::withNumber(events_));
  debug->setObject("posted-event-count", ZLKNumber::withNumber(deliveries_));
  if (cache_size_ && cache_size_ <= kShown) {
    std::vector<std::byte> whole = cache_;
    whole.resize(cache_size_);
    debug->setObject("cache-buffer", ZLKData::withBytes(whole));
  }
  debug->setObject("cache-cursor", ZLKNumber::withNumber(cache_.size()));
  return debug->serialize(output);
}

class ZLKPowerLogClient : public ZLKPowerLogClientInterface {
  KIT_CLASS(ZLKPowerLogClient, ZLKPowerLogClientInterface);

 public:
  constexpr ZLKPowerLogClient() = default;

  bool start(ZLKService* provider) override {
    const bool is_power_log = _ZLKDynamicCast<ZLKPowerLogService>(provider);
    const bool is_refused = is_power_log && !provider->open(*this);
    if (!is_power_log || is_refused) zlk_log_error();
    if (is_refused) return false;
    return ZLKPowerLogClientInterface::start(provider);
  }

  void handleNotification(ZLKEndpointInterface& session, SessionEvent event) override {
    if (event == SessionEvent::connected) notify_service(PowerLogConnectionChange::connected);
    if (event == SessionEvent::will_disconnect) notify_service(PowerLogConnectionChange::disconnected);
    if (event == SessionEvent::space_available) notify_service(PowerLogConnectionChange::space_available);
    ZLKPowerLogClientInterface::handleNotification(session, event);
  }

  IoStatus postEvent(Bytes event) override {
    constexpr u16 kEvent = 0xC0;
    const auto connected = session();
    return connected ? connected->sendReport(kEvent, {event}) : IoStatus::no_device;
  }

 private:
  void notify_service(PowerLogConnectionChange change) {
    getProvider()->message(kPowerLogConnectionChanged, static_cast<u64>(change), *this);
  }
};

namespace {
constinit ZLKPowerLogService power_log;
constinit ZLKPowerLogClient power_log_client;

constexpr Property kPowerLogServiceProperties[] = {{"cache-size", NumberAsData(512u)}};
constexpr Property kPowerLogClientProperties[] = {{"endpoint", ServiceId::system_endpoint}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord zlk_power_log_drivers[] = {
    make_static_driver(power_log, ServiceId::power_log, "powerlog-service", ServiceId::system_endpoint,
                       kPowerLogServiceProperties),
    make_static_driver(power_log_client, ServiceId::power_log_client, "powerlog-zorc", ServiceId::power_log,
                       kPowerLogClientProperties),
};

#include "display/ambient_light/root_service.h"

#include <cstdio>

#include "display/ambient_light/always_on_client.h"
#include "display/ambient_light/auto_service.h"
#include "display/brightness/brightness_util.h"
#include "display/brightness/log.h"
#include "display/expert/platform_expert.h"
#include "display/registry/config.h"
#include "kit/objects/serialize.h"
#include "kit/services/driver.h"

bool LTQRootService::start(ZLKService* provider) {
  const auto* const expert = _ZLKDynamicCast<PYXExpert>(provider);
  if (!expert || expert->role().location != 0) return false;
  setWorkloop(ZLKWorkloop::create("LTQRootService"));
  timer_ = make<ZLKTimerEventSource>([this] { step(); });
  if (getWorkloop()->addEventSource(timer_) != IoStatus::ok) return false;
  registerService();
  addNotification(ZLKServiceNotification::registered, [this](ZLKService& service) { attach_peer(service); });
  return ZLKService::start(provider);
}

void LTQRootService::attach_peer(ZLKService& service) {
  auto* const peer = _ZLKDynamicCast<LTQService>(&service);
  auto* const brightness = _ZLKDynamicCast<BrightnessUtil>(&service);
  auto* const auto_service = _ZLKDynamicCast<LTQAutoService>(&service);
  if (&service == &display_service()) ltq_log(kLtqEvents, "Found GXV service");
  const LockGuard lock(lock_);
  if (brightness) brightness_ = brightness;
  if (auto_service) {
    auto_service_ = auto_service;
    ltq_log(kLtqEvents, "Auto brightness supported.");
  }
  if (!peer || peer == this || (peers_ && peers_->containsObject(*peer))) return;
  const auto known = peers_ ? ZLKArray::withArray(*peers_) : ZLKArray::create();
  known->setObject(peer);
  peers_ = known;
}

Ref<ZLKArray> LTQRootService::peers() const {
  const LockGuard lock(lock_);
  return peers_ ? peers_ : ZLKArray::create();
}

void LTQRootService::set_always_on_client(Ref<LTQBEVServiceEPClient> client) {
  const LockGuard lock(lock_);
  std::swap(always_on_, client);
}

void LTQRootService::remove_always_on_client(const LTQBEVServiceEPClient& client) {
  Ref<LTQBEVServiceEPClient> gone;  // keeps the client alive until the lock is released
  const LockGuard lock(lock_);
  if (always_on_.get() == &client) gone = std::exchange(always_on_, nullptr);
}

Ref<ZLKObject> LTQRootService::getProperty(const ZLKObject& key, const ZLKService* requester) const {
  constexpr const char* kLogName = "copyProperty";
  ltq_log(kLtqCalls, "%s called for key: %s", kLogName, key_to_text(key));
  const auto all = peers();
  for (const auto& peer : *all)
    if (auto value = static_cast<LTQService&>(*peer).copyLTQProperty(key)) return value;
  ltq_log(kLtqCalls, "%s: property returned NULL from peer services for key: %s, calling super", kLogName,
          key_to_text(key));
  return LTQService::getProperty(key, requester);
}

IoStatus LTQRootService::setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value, const ZLKService* requester) {
  ltq_log(kLtqCalls, "%s called for key: %s", __func__, key_to_text(*key));
  IoStatus status = IoStatus::ok;
  const auto all = peers();
  for (const auto& peer : *all) {
    const IoStatus answer = static_cast<LTQService&>(*peer).setLTQProperty(*key, value.get());
    if (status == IoStatus::ok) status = answer;
  }
  ignore(LTQService::setProperty(std::move(key), std::move(value), requester));
  return status;
}

Ref<ZLKObject> LTQRootService::handleCommand(LTQ::CommandType command, LTQ::RawData payload) {
  switch (command) {
    case LTQ::kLTQCommandDump: return dump();
    case LTQ::kLTQCommandHostALSSample:
    case LTQ::kLTQCommandBEVALSSample: handle_light_sample(command, payload); return nullptr;
    case LTQ::kLTQCommandTransitionRamp: start_brightness_transition(payload); return nullptr;
    case LTQ::kLTQCommandXTalkResult: send_to_always_on_processor(command, payload); return nullptr;
    case LTQ::kLTQCommandCurveParams:
      store_brightness_curves({payload.begin(), payload.end()});
      send_to_always_on_processor(command, payload);
      break;
    case LTQ::kLTQCommandSetAutoBrightness:
      if (const auto is_on = read_payload<u8>(payload)) {
        zlk_log(kLogErrors, "Setting auto-brightness=%d", *is_on);
        is_auto_brightness_on_ = *is_on;
      }
      return nullptr;
    case LTQ::kLTQCommandClearAODRamps:
      if (const auto clears = read_payload<u8>(payload); clears && *clears) {
        ltq_log(kLtqCalls, "Clearing AOD ramps...");
        clearRamps();
      }
      return nullptr;
    default: break;
  }
  return forward_to_peers(command, payload);
}

Ref<ZLKObject> LTQRootService::forward_to_peers(LTQ::CommandType command, LTQ::RawData payload) {
  Ref<ZLKObject> answer;
  const auto all = peers();
  for (const auto& object : *all) {
    LTQService& peer = static_cast<LTQService&>(*object);
    if (!peer.respondsToCommand(command)) continue;
    auto another = peer.handleCommand(command, payload);
    if (answer && another)
      zlk_log(kLogErrors, "Error: don't know how to multiplex responses yet. Dropping response from %s",
              peer.class_name());
    else if (another)
      answer = std::move(another);
  }
  return answer;
}

void LTQRootService::send_to_always_on_processor(LTQ::CommandType command, LTQ::RawData payload) {
  Ref<LTQBEVServiceEPClient> client;
  {
    const LockGuard lock(lock_);
    client = always_on_;
  }
  if (client) {
    client->sendCommand(command, payload);
    return;
  }
  constexpr const char* kComplaint = "Got xtalk data but no BEV Ep client. Ignoring";
  if (command == LTQ::kLTQCommandCurveParams)
    zlk_log(kLogErrors, "%s", kComplaint);
  else
    ltq_log(kLtqCalls, "%s", kComplaint);
}

void LTQRootService::store_brightness_curves(std::vector<std::byte> curves) {
  const LockGuard lock(lock_);
  curves_.swap(curves);
}
void LTQRootService::send_curves_to_always_on_processor() {
  std::vector<std::byte> curves;
  {
    const LockGuard lock(lock_);
    curves = curves_;
  }
  if (!curves.empty()) send_to_always_on_processor(LTQ::kLTQCommandCurveParams, curves);
}

LTQAutoService* LTQRootService::enabled_auto_service() const {
  return is_auto_brightness_on_ ? auto_service_ : nullptr;
}

void LTQRootService::handle_light_sample(LTQ::CommandType command, LTQ::RawData payload) {
  LTQAutoService* const service = enabled_auto_service();
  if (!service) {
    zlk_log(kLogErrors, "Ignoring ALS sample because autobrightness service is not up");
    return;
  }
  std::optional<float> lux;
  bool is_forced = false;
  if (command == LTQ::kLTQCommandBEVALSSample) {
    if (const auto sample = read_payload<LTQ::LightSample>(payload)) lux = sample->lux;
  } else if (const auto sample = read_payload<LTQ::HostLightSample>(payload)) {
    lux = LTQ::fixed_to_float(sample->lux);
    is_forced = sample->is_forced;
  }
  if (!lux) {
    zlk_log(kLogErrors, "ALS data is malformed. Cannot extract lux. Ignoring.");
    return;
  }
  // Both steps run in the gate. Otherwise, the previous ramp could end between them and reset the new ramp's state.
  getWorkloop()->runAction([&] {
    if (auto ramp = service->evaluate(*lux, is_forced)) addRamp(std::move(*ramp));
  });
}

void LTQRootService::start_brightness_transition(LTQ::RawData payload) {
  LTQAutoService* const service = enabled_auto_service();
  const auto seconds = read_payload<s32>(payload);
  if (!service || !seconds) return;
  getWorkloop()->runAction([&] { addRamp(service->make_transition(LTQ::fixed_to_float(*seconds))); });
}

// Returns a dictionary with the state of all brightness services.
Ref<ZLKObject> LTQRootService::dump() {
  const auto services = ZLKDictionary::create();
  const auto add = [&](LTQService& service, Ref<ZLKObject> description) {
    char name[128];
    std::snprintf(name, sizeof name, "%s:%p", service.class_name(), static_cast<void*>(&service));
    services->setObject(ZLKString::withCString(name), std::move(description));
  };
  const auto all = peers();
  for (const auto& object : *all) {
    LTQService& peer = static_cast<LTQService&>(*object);
    Ref<ZLKObject> description;
    if (peer.respondsToCommand(LTQ::kLTQCommandDump))
      description = peer.handleCommand(LTQ::kLTQCommandDump, {});
    add(peer, description ? description : Ref<ZLKObject>(&peer));
  }
  add(*this, this);
  const auto state = ZLKDictionary::create();
  Ref<ZLKObject> brightness = ZLKString::withCStringNoCopy("NULL");
  if (brightness_) brightness = brightness_;
  state->setObject("BrightnessUtil", brightness);
  state->setObject("LTQServices", services);
  auto output = ZLKSerialize::binarySerializer(0, ZLKSerialize::kAllowPlaceholders);
  return state->serialize(output) ? ZLKData::withBytes(output.bytes()) : nullptr;
}

namespace {
constinit LTQRootService root_service;
}

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord ltq_root_driver =
    make_static_driver(root_service, ServiceId::ltq_root, "ltqroot-service", ServiceId::platform_expert);

#include "display/av/interface/interface.h"

#include "display/av/base/messages.h"
#include "display/av/service/service.h"

PYXAVInterface::~PYXAVInterface() = default;

const char* PYXAVInterface::getInterfaceKey() const {
  return key_of_log_settings(kind() == kAvVideo ? AVClass::video_interface : AVClass::audio_interface);
}
u32 PYXAVInterface::getTransport(u32 direction) const { return service_->getLinkType(direction); }
bool PYXAVInterface::isLinkEnabled(u32 kind, u32 direction) const {
  return kind <= kAvVideo && direction < kAvDirectionCount && service_->isLinkEnabled(kind, direction);
}
u32 PYXAVInterface::getLocation() const { return service_->getLocation(); }
u32 PYXAVInterface::getUnit() const { return service_->getUnit(); }

void PYXAVInterface::message(u32 type, u64 argument, ZLKService& sender) {
  if (is_link_message(type))
    send_to_all(kChildren, type, argument);
  else
    SharedLinkService::message(type, argument, sender);
}

bool PYXAVInterface::start(ZLKService* provider) {
  service_ = _ZLKDynamicCast<PYXAVService>(provider);
  if (!service_) return false;
  SharedLinkService::start(provider);
  log_.read(AVClass::interface);
  const bool is_started = handleStart();
  if (is_started) {
    setPropertyByName("Location", ZLKString::withCStringNoCopy(PYXAV::location_name(getLocation())));
    setNumberProperty("Unit", getUnit());
    register_itself();
  }
  AV_DETAIL(kAvLinks, "start", "result=%d", is_started);
  return is_started;
}

bool PYXAVInterface::open(ZLKService& client) {
  const bool is_open = SharedLinkService::open(client);
  if (!is_open)
    AV_LOG(kAvError, "open", "openGated failed, ret=0x%x", static_cast<u32>(IoStatus::exclusive_access));
  return is_open;
}

void PYXAVInterface::stop(ZLKService* provider) {
  handleStop();
  SharedLinkService::stop(provider);
}

// While the interface ends, its link is stopped. A command that arrives at this moment must not start the link again.
IoStatus PYXAVInterface::run_link_hook(u32 command, LinkRecord& link, u32 direction) {
  if (is_terminating() && (command == kAvPrepareLink || command == kAvStartLink)) return IoStatus::offline;
  switch (command) {
    case kAvPrepareLink: return prepareLinkHook(link, direction);
    case kAvStartLink: return startLinkHook(link, direction);
    case kAvDidStartLink: return didStartLinkHook(link, direction);
    case kAvUpdateLink: return updateLinkHook(link, direction);
    case kAvWillStopLink: return willStopLinkHook(link, direction);
    case kAvStopLink: return stopLinkHook(link, direction);
    case kAvCompleteLink: return completeLinkHook(link, direction);
    default: return IoStatus::bad_argument;
  }
}
IoStatus PYXAVInterface::prepareLinkHook(LinkRecord& link, u32 direction) {
  return service_->prepareLink(&link, direction, 0);
}
IoStatus PYXAVInterface::startLinkHook(LinkRecord& link, u32 direction) {
  return service_->startLink(&link, direction, 0);
}
IoStatus PYXAVInterface::didStartLinkHook(LinkRecord& link, u32 direction) {
  return service_->didStartLink(&link, direction, 0);
}
IoStatus PYXAVInterface::updateLinkHook(LinkRecord& link, u32 direction) {
  return service_->updateLink(&link, direction, 0);
}
IoStatus PYXAVInterface::willStopLinkHook(LinkRecord& link, u32 direction) {
  return service_->willStopLink(&link, direction, 0);
}
IoStatus PYXAVInterface::stopLinkHook(LinkRecord& link, u32 direction) {
  return service_->stopLink(&link, direction, 0);
}
IoStatus PYXAVInterface::completeLinkHook(LinkRecord& link, u32 direction) {
  return service_->completeLink(&link, direction, 0);
}

void PYXAVInterface::setProperties(const ZLKDictionary& properties) {
  for (const auto& [key, value] : properties) ignore(setProperty(key, value));
}

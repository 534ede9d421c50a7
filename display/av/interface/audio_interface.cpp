#include "display/av/interface/audio_interface.h"

#include "common/durations.h"
#include "display/av/interface/audio_client.h"
#include "display/av/link/link_fields.h"
#include "display/av/service/service.h"
#include "kit/work/time.h"

bool PYXAVAudioInterface::init(Ref<ZLKDictionary> properties) {
  const auto get_property = [&]<typename Kind>(const char* key, Kind*) -> Ref<ZLKObject> {
    return properties ? _ZLKDynamicCast<Kind>(properties->getObject(key)) : nullptr;
  };
  elements_ = get_property("AudioElements", static_cast<ZLKArray*>(nullptr));
  layouts_ = get_property("AudioChannelLayoutElements", static_cast<ZLKArray*>(nullptr));
  product_ = get_property("ProductAttributes", static_cast<ZLKDictionary*>(nullptr));
  edid_uuid_ = get_property("EDID UUID", static_cast<ZLKString*>(nullptr));
  return PYXAVInterface::init(std::move(properties)) && elements_ &&
         static_cast<ZLKArray&>(*elements_).getCount() && layouts_ && product_ && edid_uuid_;
}

bool PYXAVAudioInterface::handleStart() {
  log_.read(AVClass::audio_interface);
  for (u32 direction = 0; direction < kAvDirectionCount; ++direction)
    ignore(loadLinkData(links_[direction].audio, direction));
  return PYXAVEPClient::createStaticClient(*this, make<PYXAVAudioInterfaceEPClient>(),
                                           "pyxav-audio-interface-zorc", "pyxav-interface-ep", getUnit());
}

u32 PYXAVAudioInterface::getPortID() const { return service_->getPortID(); }

IoStatus PYXAVAudioInterface::runLinkCommand(u32 command, u32 direction) {
  if (direction != kAvAllDirections) return run_command_for_direction(command, direction);
  IoStatus status = IoStatus::ok;
  for (u32 d = kAvDirectionCount; d-- > 0 && status == IoStatus::ok;)
    status = runLinkCommandInternal(command, d);
  return status;
}
IoStatus PYXAVAudioInterface::run_command_for_direction(u32 command, u32 direction) {
  return direction < kAvDirectionCount ? runLinkCommandInternal(command, direction) : IoStatus::bad_argument;
}

IoStatus PYXAVAudioInterface::runLinkCommandInternal(u32 command, u32 direction) {
  const u64 start = pyx_time_now_us();
  LinkRecord& link = links_[direction];
  if (command == kAvPrepareLink) {
    link.time = start;
    link.kind = kAvAudio;
  }
  const IoStatus status = run_link_hook(command, link, direction);
  AV_DETAIL(kAvLinks, "runLinkCommandInternal", "command=%s source=%s ret=0x%08x time=%lld ms",
            PYXAV::link_command_name(command), PYXAV::direction_name(direction), static_cast<u32>(status),
            static_cast<long long>((pyx_time_now_us() - start) / kMillisecond));
  return status;
}

// --- Steps with link data from the caller ----------------------------------------------------------------------------

IoStatus PYXAVAudioInterface::prepareLinkWithData(const AudioLinkData& link, u32 direction) {
  if (direction >= kAvDirectionCount) return IoStatus::bad_argument;
  links_[direction].audio = link;
  return runLinkCommandInternal(kAvPrepareLink, direction);
}
IoStatus PYXAVAudioInterface::run_command_if_prepared(u32 command, const AudioLinkData& link, u32 direction) {
  if (direction >= kAvDirectionCount || PYXAV::compareAudioLinkData(link, links_[direction].audio))
    return IoStatus::bad_argument;
  return runLinkCommandInternal(command, direction);
}
IoStatus PYXAVAudioInterface::startLinkWithData(const AudioLinkData& link, u32 direction) {
  return run_command_if_prepared(kAvStartLink, link, direction);
}
IoStatus PYXAVAudioInterface::didStartLinkWithData(const AudioLinkData& link, u32 direction) {
  return run_command_if_prepared(kAvDidStartLink, link, direction);
}
IoStatus PYXAVAudioInterface::willStopLinkWithData(const AudioLinkData&, u32 direction) {
  return run_command_for_direction(kAvWillStopLink, direction);
}
IoStatus PYXAVAudioInterface::stopLinkWithData(const AudioLinkData&, u32 direction) {
  return run_command_for_direction(kAvStopLink, direction);
}
IoStatus PYXAVAudioInterface::completeLinkWithData(const AudioLinkData&, u32 direction) {
  return run_command_for_direction(kAvCompleteLink, direction);
}

u32 PYXAVAudioInterface::getDirectionDataLatency(u32 direction) const {
  return direction < kAvDirectionCount ? getDataLatency(links_[direction].audio) : 0;
}
u32 PYXAVAudioInterface::getDataLatency(const AudioLinkData& link) const {
  LinkRecord record{.kind = kAvAudio, .video = {}};
  record.audio = link;
  return service_->getDataLatency(record);
}
IoStatus PYXAVAudioInterface::loadLinkData(AudioLinkData& link, u32 direction) const {
  LinkRecord record{.kind = kAvAudio, .video = {}};
  const IoStatus status = service_->getLinkData(kAvAudio, record, direction);
  if (status == IoStatus::ok) link = record.audio;
  return status;
}

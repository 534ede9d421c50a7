// Decides which links a controller accepts. Subclasses check video links, the audio delegate checks audio links.
#include "display/av/controller.h"

bool PYXAVController::supportsLinkKind(const PYXAVDevice&, u32 kind) const {
  return kind == kAvVideo || (kind == kAvAudio && audio_);
}

IoStatus PYXAVController::validateLink(PYXAVDevice& device, LinkRecord& link) {
  AV_DETAIL(kAvLifecycle, "validateLink", "linkType=%s", PYXAV::element_kind_name(link.kind));
  if (!supportsLinkKind(device, link.kind)) return IoStatus::unsupported;
  if (link.kind == kAvVideo) return IoStatus::ok;
  const char* const exceeded_limit = find_exceeded_limit(link.audio);
  AV_DETAIL(kAvLifecycle, "validateAudio", "format=%s sampleRate=%d sampleSize=%d channelCount=%d: %s",
            PYXAV::audio_format_name(link.audio.format), link.audio.sample_rate, link.audio.sample_size,
            link.audio.channels, exceeded_limit ? exceeded_limit : "ok");
  return exceeded_limit ? IoStatus::unsupported : audio_->validateAudioLink(device, link.audio);
}

// Returns which limit the link exceeds, or null. Only linear PCM has limits.
const char* PYXAVController::find_exceeded_limit(const AudioLinkData& link) const {
  constexpr u32 kLinearPcm = 1;
  if (link.format != kLinearPcm) return nullptr;
  if (link.sample_rate > sample_rate_.max) return "sampleRate > max";
  if (link.sample_rate < sample_rate_.min) return "sampleRate < min";
  if (link.sample_size > sample_size_.max) return "sampleSize > max";
  if (link.sample_size < sample_size_.min) return "sampleSize < min";
  if (link.channels > channels_.max) return "channelCount > max";
  if (link.channels < channels_.min) return "channelCount < min";
  return nullptr;
}

IoStatus PYXAVController::prepareLink(PYXAVDevice& device, LinkRecord& link) {
  if (!supportsLinkKind(device, link.kind)) return IoStatus::unsupported;
  return link.kind == kAvVideo ? IoStatus::ok : audio_->prepareAudioLink(device, link.audio);
}
IoStatus PYXAVController::startLink(PYXAVDevice& device, LinkRecord& link) {
  if (link.kind != kAvAudio || !audio_) return IoStatus::unsupported;
  return audio_->startAudioLink(device, link.audio);
}
IoStatus PYXAVController::didStartLink(PYXAVDevice&, LinkRecord& link) {
  event_log_->logLinkCommand(IoStatus::ok, kAvDidStartLink, link);
  return IoStatus::ok;
}
IoStatus PYXAVController::updateLink(PYXAVDevice& device, LinkRecord& link) {
  return supportsLinkUpdate(device, link.kind) ? IoStatus::ok : IoStatus::unsupported;
}
IoStatus PYXAVController::willStopLink(PYXAVDevice&, LinkRecord& link) {
  event_log_->logLinkCommand(IoStatus::ok, kAvWillStopLink, link);
  return IoStatus::ok;
}
IoStatus PYXAVController::stopLink(PYXAVDevice& device, LinkRecord& link) {
  if (!supportsLinkKind(device, link.kind)) return IoStatus::unsupported;
  return link.kind == kAvVideo ? IoStatus::ok : audio_->stopAudioLink(device, link.audio);
}

IoStatus PYXAVController::stopLinkIfNeeded(PYXAVDevice& device, LinkRecord& link) {
  if (!supportsLinkKind(device, link.kind)) return IoStatus::unsupported;
  AV_DETAIL(kAvLinks, "stopLinkIfNeeded", "linkType=%s", PYXAV::element_kind_name(link.kind));
  return getWorkloop()->runAction([&] {
    const IoStatus status = getLinkStatus(device, link.kind) ? stopLink(device, link) : IoStatus::ok;
    if (status != IoStatus::ok || link.kind != kAvAudio) return status;
    return audio_->stopAudioLinkIfNeeded(device, link.audio);
  });
}

IoStatus PYXAVController::getLinkData(PYXAVDevice& device, u32 kind, LinkRecord& link) {
  if (kind != kAvAudio || !audio_) return IoStatus::unsupported;
  return audio_->getAudioLinkData(device, link.audio);
}
u32 PYXAVController::getDataLatency(PYXAVDevice& device, const LinkRecord& link) {
  return link.kind == kAvAudio && audio_ ? audio_->getDataLatency(device, link.audio) : 0;
}
IoStatus PYXAVController::delegateRequest(u64 argument) {
  return getWorkloop()->runAction([&] { return audio_ ? audio_->delegateRequest(argument) : IoStatus::ok; });
}

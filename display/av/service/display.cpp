// The part of the display service that deals with the EDID and with HDMI.
#include "display/av/base/tunables.h"
#include "display/av/edid/edid.h"
#include "display/av/hdmi/hdr_metadata.h"
#include "display/av/service/service.h"
#include "kit/work/time.h"

// Replaces the display's EDID by another one, unless `mode` is 0. If the host provides no EDID, a built-in one is used:
// that of a monitor for DisplayPort, otherwise that of a television. If an EDID is still being read, waits until its
// interfaces exist, so that they are replaced too.
void PYXAVService::setVirtualEDIDMode(u8 mode, Ref<ZLKData> edid) {
  const bool has_interfaces = getWorkloop()->runAction([&] {
    wait_for_interface_changes();
    if (mode) {
      const auto own = std::as_bytes(built_in_edid(getTransport() == kAvDisplayPort));
      virtual_edid_ = edid ? std::move(edid) : ZLKData::withBytesNoCopy(own);
    }
    virtual_edid_mode_ = mode;
    AV_DETAIL(kAvLifecycle, "setVirtualEDIDMode", "virtual EDID mode %s, _virtualEDIDData=%p",
              mode ? "enabled" : "disabled", static_cast<void*>(virtual_edid_.get()));
    return interfaces_[kAvVideo] || interfaces_[kAvAudio];
  });
  if (!has_interfaces) return;
  AV_DETAIL(kAvLifecycle, "setVirtualEDIDMode", "re-enumerating interfaces");
  removeInterfaces();
  enumerateElements();
  addInterfaces();
}

void PYXAVService::enumerateElements() {
  getWorkloop()->runAction([this] {
    has_probed_scdc_ = has_scdc_ = false;
    errors_.set_state(HDMIErrorMonitor::State::off);
    sink_.resetElements();
    sink_.enumerateElements();
  });
}

const SinkTopology* PYXAVService::getTileRecord() const {
  return sink_.topology.is_tiled() ? &sink_.topology : nullptr;
}

// --- HDMI ------------------------------------------------------------------------------------------------------------

bool PYXAVService::start_error_monitor() {
  if (getTransport() != kAvHdmi && getTransport() != kAvDisplayPort) return true;
  error_checks_ = PYXAVAsyncEventSource::create(
      [this] { errors_.hdmiLinkStatusErrorMonitorOccurred(pyx_time_now_us()); }, *this, "hdmiErrorMonitor");
  error_injection_ = PYXAVAsyncEventSource::create(
      [this] {
        errors_.hdmiCharacterErrorDetectionUpdate(injector_.next(), pyx_time_now_us());
        error_injection_->signalAfter(injector_.next_delay());
      },
      *this, "hdmiErrorInject");
  return error_checks_ && error_injection_;
}

// Returns whether the display supports SCDC. If the EDID does not say so, tries once to read the display's SCDC
// version.
bool PYXAVService::probeSinkSupportsSCDC() {
  constexpr u32 kAddress = 0x54, kVersion = 1;
  constexpr std::byte kNone{0}, kNobody{0xFF};
  if (sink_.data.has_scdc || std::exchange(has_probed_scdc_, true)) return sink_.data.has_scdc || has_scdc_;
  std::byte version{};
  const IoStatus status = readI2CByte(kAddress, kVersion, version);
  if (status != IoStatus::ok) {
    AV_LOG(kAvWarning, "probeSinkSupportsSCDC", "read SCDC Sink Version ret=0x%08x",
           static_cast<u32>(status));
    return false;
  }
  AV_LOG(kAvInfo, "probeSinkSupportsSCDC", "SCDC version=0x%02x", static_cast<u32>(version));
  has_scdc_ = version != kNone && version != kNobody;
  return has_scdc_;
}

IoStatus PYXAVService::copyHDMICharacterErrorCounts(HDMIErrorMonitor::Counts& counts) {
  return getWorkloop()->runAction([&] {
    counts = errors_.counts();
    return IoStatus::ok;
  });
}

s32 PYXAVService::getLinkQuality() {
  constexpr s32 kNoLink = -1;
  return getWorkloop()->runAction([this] {
    return isLinkEnabled(kAvVideo, kAvUpstream) ? errors_.getLinkQuality(pyx_time_now_us()) : kNoLink;
  });
}

IoStatus PYXAVService::setHDRStaticMetadata(Ref<ZLKObject> metadata) {
  return getWorkloop()->runAction([&] {
    if (metadata.get() == hdr_metadata_.get()) return IoStatus::ok;
    if (metadata && hdr_metadata_ && metadata->isEqualTo(*hdr_metadata_)) return IoStatus::ok;
    return replace_hdr_metadata(metadata);
  });
}

// Replaces the metadata of HDR pictures. While there is no link, the metadata is only stored.
IoStatus PYXAVService::replace_hdr_metadata(const Ref<ZLKObject>& metadata) {
  const bool has_link = isLinkEnabled(kAvVideo, kAvUpstream);
  IoStatus status = IoStatus::ok;
  if (!metadata) {
    constexpr u32 kDynamicRange = 0x87;
    if (has_link) status = stopInfoFrame({.type = kDynamicRange}, false);
    if (status == IoStatus::ok) hdr_metadata_ = nullptr;
    return status;
  }
  const auto* const dictionary = _ZLKDynamicCast<ZLKDictionary>(metadata.get());
  if (!dictionary || !_ZLKDynamicCast<ZLKString>(dictionary->getObject("Type")))
    return IoStatus::bad_argument;
  if (has_link) {
    LinkRecord link{.video = {}};
    InfoFrame frame{};
    status = getLinkData(kAvVideo, link, kAvUpstream);
    if (status == IoStatus::ok) status = make_hdr_metadata_frame(*dictionary, link.video, frame);
    if (status == IoStatus::ok) status = startInfoFrame(frame, false);
    if (status != IoStatus::ok) return status;
  }
  hdr_metadata_ = ZLKDictionary::withDictionary(*dictionary);
  return IoStatus::ok;
}

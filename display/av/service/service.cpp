#include "display/av/service/service.h"

#include <algorithm>

#include "display/av/base/dictionary.h"
#include "display/av/base/tunables.h"
#include "display/av/link/link_dictionary.h"
#include "display/av/link/rates.h"
#include "display/av/service/client.h"
#include "kit/services/data_property.h"

bool PYXAVService::init(Ref<ZLKDictionary> properties) {
  log_.read(AVClass::service);
  sink_.log = log_;
  return SharedLinkService::init(std::move(properties));
}

bool PYXAVService::start(ZLKService* provider) {
  device_ = _ZLKDynamicCast<PYXAVDevice>(provider);
  if (!device_) return false;
  SharedLinkService::start(provider);
  power_off_ = PYXAVAsyncEventSource::create([this] { powerOffOccurred(); }, *this, "poweroff");
  restart_ = PYXAVAsyncEventSource::create([this] { continue_restart(); }, *this, "restartIntfc");
  event_log_ = createEventLog();
  register_sets_ = ZLKArray::create();
  constexpr u32 kBytes = 1, kDescription = 0x50, kBlock = 0x80;
  constexpr const char* kBlocks[] = {"EDID Block 0", "EDID Block 1"};
  for (u32 i = 0; i < std::size(kBlocks); ++i)
    addRegisterSet(kBlocks[i], {kBytes, kDescription, u64{i} * kBlock, kBlock, 1},
                   [this](const PYXAVRegisterSet::Range& range, std::span<std::byte> to) {
                     return readI2C(static_cast<u32>(range.device_address), static_cast<u32>(range.offset),
                                    to);
                   });
  sink_.data.port_type = sink_.data.sink_type = getTransport();
  sink_.assumes_no_audio = find_u32(*this, "av-no-virtual-audio", av_tunables().has_no_virtual_audio);
  bool is_started = power_off_ && restart_ && start_error_monitor() && handleStart(provider);
  if (is_started) {
    publish_interface_properties();
    transmitterIsIdle(false);
    is_started = PYXAVEPClient::createStaticClient(*this, make<PYXAVServiceEPClient>(), "pyxav-service-zorc",
                                                   "pyxav-service-ep", getUnit());
  }
  if (is_started) {
    registerService();
    AV_DETAIL(kAvLifecycle, "start", "result=%d", is_started);
    return true;
  }
  AV_LOG(kAvError, "start", "ret=0x%08x", static_cast<u32>(IoStatus::error));
  stop(provider);
  return false;
}

void PYXAVService::stop(ZLKService* provider) {
  handleStop();
  for (const auto& source : {power_off_, restart_, error_checks_, error_injection_})
    if (source) source->disable();
  restart_state_ = RestartState::idle;
  interfaces_ = {};
  SharedLinkService::stop(provider);
}

void PYXAVService::willTerminate(ZLKService* provider) {
  restart_->cancel();
  restart_state_ = RestartState::idle;
  SharedLinkService::willTerminate(provider);
}

void PYXAVService::message(u32 type, u64 argument, ZLKService& sender) {
  if (!is_link_message(type)) {
    SharedLinkService::message(type, argument, sender);
    return;
  }
  if (const IoStatus status = getWorkloop()->runAction([&] { return handle_message(type); });
      status != IoStatus::ok)
    AV_LOG(kAvError, "message", "messageGated() ret=0x%08x", static_cast<u32>(status));
  send_to_all(kChildren, type, argument);
}

IoStatus PYXAVService::handle_message(u32 type) {
  if (state() & kInactive) return IoStatus::not_ready;
  IoStatus status = IoStatus::ok;
  if (type == kAvSleepDisplay) {
    status = sleepDisplay();
    if (status != IoStatus::ok)
      AV_LOG(kAvError, "messageGated", "sleepDisplay error, ret=0x%08x", static_cast<u32>(status));
  }
  if (type == kAvWakeDisplay) {
    status = wakeDisplay();
    if (status != IoStatus::ok)
      AV_LOG(kAvError, "messageGated", "wakeDisplay error, ret=0x%08x", static_cast<u32>(status));
  }
  return status;
}

// --- Links -----------------------------------------------------------------------------------------------------------

u32 PYXAVService::getLinkType(u32 direction) const {
  return direction == kAvDownstream ? sink_.data.sink_type : getTransport();
}
bool PYXAVService::isLinkActive(u32 direction) const {
  return direction == kAvUpstream && device_->getLinkStatus(kAvVideo);
}
IoStatus PYXAVService::didStartLink(LinkRecord* link, u32 direction, u32) {
  return link ? handleDidStartLink(*link, direction, false) : IoStatus::ok;
}
IoStatus PYXAVService::willStopLink(LinkRecord* link, u32 direction, u32) {
  return link ? handleWillStopLink(*link, direction, false) : IoStatus::ok;
}

// The transmitter may have lost its power, because the display was connected long ago. If the host does not start the
// link soon, the timer switches the transmitter off again.
IoStatus PYXAVService::handlePrepareLink(LinkRecord& link, u32, bool is_done) {
  if (is_done) return IoStatus::ok;
  getWorkloop()->runAction([this] {
    ignore(setPower(true));
    transmitterIsIdle(false);
  });
  return device_->prepareLink(link);
}
IoStatus PYXAVService::handleCompleteLink(LinkRecord& link, u32, bool is_done) {
  if (is_done) return IoStatus::ok;
  const IoStatus status = device_->stopLinkIfNeeded(link);
  getWorkloop()->runAction([this] { updateIdlePowerOff(false); });
  return status;
}

// Checks whether the display supports the link. If `direction` is upstream, the transmitter must support the link too.
IoStatus PYXAVService::validateLink(LinkRecord& link, u32 direction, u32 options) {
  constexpr u32 kLeavesOutSink = 1;
  const auto validate = [&] {
    if (link.kind == kAvVideo && !(options & kLeavesOutSink)) {
      const SinkDescription& data = sink_.data;
      const bool is_hdmi = data.port_type == kAvHdmi || data.sink_type == kAvHdmi;
      const auto [status, format, rate, limit] =
          data.limits.validate(link.video, [&] { return !is_hdmi || probeSinkSupportsSCDC(); });
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
      if (status != IoStatus::ok) {
        AV_DETAIL(kAvSinkElements, "validateLink", format, rate, limit);
        return status;
      }
#pragma GCC diagnostic pop
    }
    const IoStatus status = validateLinkHook(link, direction, options);
    if (status != IoStatus::ok || direction != kAvUpstream) return status;
    const IoStatus answer = device_->validateLink(link);
    if (answer != IoStatus::ok) AV_DETAIL(kAvSinkElements, "validateLink", "device validateLink failed");
    return answer;
  };
  const IoStatus status = validate();
  if (link.kind == kAvVideo) {
    const TimingRecord& timing = link.video.timing;
    const u32 rate = timing.axes[1].rate;
    AV_DETAIL(kAvSinkElements, "validateLink",
              "ret=0x%08x source=%s %ux%u%c%d.%04uHz pixelRate=%d depth=%d encoding=[%s] maxTMDSClock=%d "
              "maxTMDSCharacterRate=%d",
              static_cast<u32>(status), PYXAV::direction_name(direction), timing.axes[0].active,
              timing.axes[1].active, timing.is_interlaced() ? 'i' : 'p', rate >> 16,
              ((rate & 0xFFFF) * 10'000) >> 16, PYXAV::pixelRate(timing), link.video.colour.depth,
              PYXAV::pixel_encoding_name(link.video.colour.encoding), sink_.data.limits.tmds_clock,
              sink_.data.limits.character_rate);
  }
  return status;
}

CompressionCapabilities PYXAVService::getDSCCapabilities(bool default_only) const {
  return default_only ? CompressionCapabilities{} : device_->getDSCCapabilities(PYXAVDevice::LinkEnd::both);
}

// --- I2C and info frames ---------------------------------------------------------------------------------------------

IoStatus PYXAVService::readI2C(u32 address, u32 offset, std::span<std::byte> to) {
  return getWorkloop()->runAction([&] {
    constexpr u32 kDescription = 0x50;
    if (!virtual_edid_mode_ || address != kDescription) return device_->readI2C(address, offset, to);
    const auto edid = virtual_edid_ ? virtual_edid_->bytes() : std::span<const std::byte>();
    if (offset > edid.size() || to.size() > edid.size() - offset) return IoStatus::bad_argument;
    std::ranges::copy(edid.subspan(offset, to.size()), to.begin());
    return IoStatus::ok;
  });
}
IoStatus PYXAVService::writeI2C(u32 address, u32 offset, std::span<const std::byte> from) {
  return getWorkloop()->runAction([&] { return device_->writeI2C(address, offset, from); });
}
IoStatus PYXAVService::enableWorkarounds(const void* workarounds) {
  if (workarounds) return device_->enableWorkarounds(workarounds);
  AV_LOG(kAvError, "enableWorkarounds", "workArounds must not be NULL");
  return IoStatus::ok;
}
IoStatus PYXAVService::startInfoFrame(const InfoFrame& frame, bool flag) {
  return flag ? IoStatus::unsupported : device_->setInfoFrame(frame);
}
IoStatus PYXAVService::stopInfoFrame(const InfoFrame& frame, bool flag) {
  return flag ? IoStatus::unsupported : device_->clearInfoFrame(frame);
}
IoStatus PYXAVService::getInfoFrame(InfoFrame& frame, u32 direction) {
  return direction == kAvUpstream ? device_->getInfoFrame(frame) : IoStatus::unsupported;
}

void PYXAVService::setPhysicalAddress(u16 address) {
  const std::byte bytes[] = {std::byte(address >> 8), std::byte(address & 0xFF)};
  setPropertyByName("Physical Address", ZLKData::withBytes(bytes));
  send_to_all(kChildren, kAvPhysicalAddressChanged, 0);
}

// --- Power -----------------------------------------------------------------------------------------------------------

// The transmitter is needed only while a link is active or the interfaces change.

bool PYXAVService::isTransmitterIdle() const {
  return !are_changing_ && !isLinkActive(kAvUpstream) && !isLinkActive(kAvIntermediate) &&
         !isLinkActive(kAvDownstream);
}
void PYXAVService::transmitterIsBusy() {
  AV_LOG(kAvInfo, "transmitterIsBusy", "Stopping idle power off timer");
  power_off_->cancel();
}
void PYXAVService::schedule_power_off(const char* caller, u32 milliseconds) {
  AV_LOG(kAvInfo, caller, "Starting idle power off timer (%d ms delay)", milliseconds);
  power_off_->signalAfter(u64{milliseconds} * 1000);
}
void PYXAVService::transmitterIsIdle(bool immediately) {
  constexpr u32 kDefault = 10'000;
  if (!immediately) {
    schedule_power_off("transmitterIsIdle", kDefault);
    return;
  }
  AV_LOG(kAvInfo, "transmitterIsIdle", "Power off immediately");
  powerOffOccurred();
}
void PYXAVService::transmitterIsIdleDueToUnplug() {
  constexpr u32 kShort = 300;
  schedule_power_off("transmitterIsIdleDueToUnplug", kShort);
}
void PYXAVService::updateIdlePowerOff(bool immediately) {
  if (isTransmitterIdle()) transmitterIsIdle(immediately);
}
void PYXAVService::powerOffOccurred() {
  if (!isTransmitterIdle()) return;
  AV_LOG(kAvNotice, "powerOffOccurred", "Idle power off triggered");
  const IoStatus status = setPower(false);
  if (status != IoStatus::ok)
    AV_LOG(kAvError, "powerOffOccurred", "setPower() ret=0x%08x", static_cast<u32>(status));
  event_log_->logSetPower(status, false, PYXAVEventLog::kIdle);
}

#include "display/av/device.h"

#include <algorithm>

#include "display/av/base/dictionary.h"
#include "display/av/host/i2c_commands.h"
#include "display/av/link/link_dictionary.h"
#include "display/av/link/rates.h"

class PYXAVDeviceEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVDeviceEPClient, PYXAVEPClient);

 public:
  bool start(ZLKService* provider) override;
};

namespace {
constexpr AVCommand kDeviceCommands[] = {
    {"ReadI2C", 64, handle_av_command<read_i2c<PYXAVDevice>>},
    {"WriteI2C", 64, handle_av_command<write_i2c<PYXAVDevice>>},
    {},
    {},
    {"GetLinkData", 304, handle_av_command<[](PYXAVDevice& device, AVRecord& record) {
       LinkRecord link = record.get<LinkRecord>(0);
       record.set(17, device.getLinkData(record.get<u32>(18), link));
       record.set(0, link);
     }>},
};
}  // namespace

bool PYXAVDeviceEPClient::start(ZLKService* provider) {
  return startClient<PYXAVDevice>(provider, kDeviceCommands);
}

bool PYXAVDevice::init(Ref<ZLKDictionary> properties) {
  log_.read(AVClass::device);
  return SharedLinkService::init(std::move(properties));
}

bool PYXAVDevice::start(ZLKService* provider) {
  controller_ = _ZLKDynamicCast<PYXAVController>(provider);
  if (!controller_) return false;
  SharedLinkService::start(provider);
  event_log_ = createEventLog();
  register_sets_ = ZLKArray::create();
  bool is_started = handleStart(provider);
  if (is_started) {
    publish();
    is_started = PYXAVEPClient::createStaticClient(*this, make<PYXAVDeviceEPClient>(), "pyxav-device-zorc",
                                                   "pyxav-device-ep", getUnit());
  }
  if (is_started) registerService();
  AV_DETAIL(kAvLifecycle, "start", "result=%d", is_started);
  return is_started;
}

void PYXAVDevice::message(u32 type, u64 argument, ZLKService& sender) {
  if (is_av_message(type))
    send_to_all(kChildren, type, argument);
  else
    SharedLinkService::message(type, argument, sender);
}

void PYXAVDevice::publish() {
  const auto link_type = ZLKString::withCStringNoCopy(PYXAV::link_type_name(getTransport()));
  const auto links = ZLKDictionary::create();
  for (const u32 kind : {kAvVideo, kAvAudio})
    links->setObject(PYXAV::element_kind_name(kind),
                     ZLKSerializer::withCallback([this, kind](ZLKSerialize& output) {
                       LinkRecord link{.video = {}};
                       auto description = ZLKDictionary::create();
                       if (getLinkData(kind, link) == IoStatus::ok)
                         description = kind == kAvVideo ? PYXAV::videoLinkDictionary(link.video)
                                                        : PYXAV::audioLinkDictionary(link.audio);
                       return description->serialize(output);
                     }));
  links->setObject("InfoFrames", ZLKSerializer::withCallback([this](ZLKSerialize& output) {
                     const auto get = [this](InfoFrame& frame) { return getInfoFrame(frame); };
                     return PYXAV::info_frames_dictionary(get)->serialize(output);
                   }));
  setPropertyByName("EventLog", event_log_);
  setPropertyByName("RegisterSets", register_sets_);
  setPropertyByName("Location", ZLKString::withCStringNoCopy(PYXAV::location_name(getLocation())));
  setNumberProperty("Unit", getUnit());
  setPropertyByName("Transport",
                    ZLKDictionary::withObjects({{ZLKString::withCStringNoCopy("Upstream"), link_type},
                                                {ZLKString::withCStringNoCopy("Downstream"), link_type}}));
  setPropertyByName("Link", links);
  setPropertyByName("Power", PYXAV::computed_boolean([this](bool& on) { return controller_->getPower(on); }));
}

// --- Steps of a link -------------------------------------------------------------------------------------------------

LinkRecord& PYXAVDevice::update_pixel_clock(LinkRecord& link) {
  if (link.kind == kAvVideo) link.video.timing.pixel_clock = PYXAV::pixelRate(link.video.timing);
  return link;
}

// Runs a step of the link. Notifies the child services before the step, and again if the step has succeeded.
template <typename Step>
IoStatus PYXAVDevice::run(const char* what, LinkRecord& link, u32 message, u32 command, Step step) {
  return getWorkloop()->runAction([&] {
    const AVLogSubject subject = command == kAvUpdateLink ? kAvLinkUpdates : kAvLinks;
    IoStatus status = IoStatus::no_device;
    if (command != kAvStartLink || !is_terminating()) {
      const char* const kind = PYXAV::element_kind_name(link.kind);
      if (command == kAvStartLink) AV_DETAIL(subject, what, "starting %s link", kind);
      if (command == kAvUpdateLink) AV_DETAIL(subject, what, "updating %s link", kind);
      if (command == kAvStopLink) AV_DETAIL(subject, what, "stopping %s link", kind);
      send_to_all(kChildren, message, link.kind);
      status = step(update_pixel_clock(link));
      if (status == IoStatus::ok) send_to_all(kChildren, message + 1, link.kind);
    }
    AV_DETAIL(subject, what, "ret=0x%08x", static_cast<u32>(status));
    event_log_->logLinkCommand(status, command, link);
    return status;
  });
}

IoStatus PYXAVDevice::startLink(LinkRecord& link) {
  return run("startLinkGated", link, kAvLinkStarting, kAvStartLink,
             [this](LinkRecord& link) { return controller_->startLink(*this, link); });
}
IoStatus PYXAVDevice::updateLink(LinkRecord& link) {
  return run("updateLinkGated", link, kAvLinkUpdating, kAvUpdateLink,
             [this](LinkRecord& link) { return controller_->updateLink(*this, link); });
}
IoStatus PYXAVDevice::stopLink(LinkRecord& link) {
  return run("stopLinkGated", link, kAvLinkStopping, kAvStopLink,
             [this](LinkRecord& link) { return controller_->stopLink(*this, link); });
}
IoStatus PYXAVDevice::didStartLink(LinkRecord& link) {
  const IoStatus status = controller_->didStartLink(*this, link);
  event_log_->logLinkCommand(status, kAvDidStartLink, link);
  return status;
}
IoStatus PYXAVDevice::willStopLink(LinkRecord& link) {
  const IoStatus status = controller_->willStopLink(*this, link);
  event_log_->logLinkCommand(status, kAvWillStopLink, link);
  return status;
}

// --- The display at the other end of the link ------------------------------------------------------------------------

IoStatus PYXAVDevice::readEDIDBlock(u32 index, Ref<ZLKData>& data) {
  constexpr u32 kAddress = 0x50, kSize = 128;
  std::array<std::byte, kSize> block{};
  const IoStatus status = readI2C(kAddress, index * kSize, block);
  if (status == IoStatus::ok) data = ZLKData::withBytes(block);
  return status;
}

InfoFrame* PYXAVDevice::info_frame_slot(u32 type) {
  const u32 index = type - InfoFrame::kFirstType;
  return index < InfoFrame::kTypeCount ? &frames_[index] : nullptr;
}
IoStatus PYXAVDevice::setInfoFrame(const InfoFrame& frame) {
  return getWorkloop()->runAction([&] {
    InfoFrame* const slot = info_frame_slot(frame.type);
    if (!slot) return IoStatus::bad_argument;
    *slot = frame;
    return IoStatus::ok;
  });
}
IoStatus PYXAVDevice::clearInfoFrame(const InfoFrame& frame) {
  return getWorkloop()->runAction([&] {
    InfoFrame* const slot = info_frame_slot(frame.type);
    if (!slot) return IoStatus::bad_argument;
    *slot = {};
    return IoStatus::ok;
  });
}
IoStatus PYXAVDevice::getInfoFrame(InfoFrame& frame) {
  return getWorkloop()->runAction([&] {
    const InfoFrame* const slot = info_frame_slot(frame.type);
    if (!slot) return IoStatus::bad_argument;
    if (slot->type != frame.type) return IoStatus::offline;
    frame = *slot;
    return IoStatus::ok;
  });
}

// Returns the compression capabilities of the device, of the controller, or those that both support.
CompressionCapabilities PYXAVDevice::getDSCCapabilities(LinkEnd side) const {
  constexpr u16 kCommonFlags = 0xE7F;
  const CompressionCapabilities own{}, its = controller_->getDSCCapabilities();
  if (side != LinkEnd::both) return side == LinkEnd::device ? own : its;
  return {.version = std::min(own.version, its.version),
          .flags = static_cast<u16>(own.flags & its.flags & kCommonFlags),
          .line_buffer_depth = std::min(own.line_buffer_depth, its.line_buffer_depth),
          .smallest_step = std::max(own.smallest_step, its.smallest_step),
          .widest_slice = std::min(own.widest_slice, its.widest_slice),
          .slices = static_cast<u16>(own.slices & its.slices),
          .rate_buffer = std::min(own.rate_buffer, its.rate_buffer),
          .peak_throughput = {std::min(own.peak_throughput[0], its.peak_throughput[0]),
                              std::min(own.peak_throughput[1], its.peak_throughput[1])}};
}

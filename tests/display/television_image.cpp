// image: dispfw/devices.cpp dispfw/endpoints.cpp dispfw/patches.cpp TABLES _zlk_sys_objt _zlk_sys_drv APPLICATION display kit
// The display image with a second display: a simulated television with audio, which is connected by HDMI.
//
// The transmitter for its cable is unit 1. The command "ForceHotPlugDetect" makes the transmitter's service remove the
// interfaces and add them again. The supply of the built-in display's backlight needs some time to start.
#include <algorithm>

#include "display/av/edid/edid.h"
#include "display/av/interface/audio_interface.h"
#include "display/av/interface/video_interface.h"
#include "display/av/service/service.h"
#include "display/mipi/power_controller.h"
#include "kit/services/driver.h"

namespace {
class Sound : public AudioLinkDelegate {
 public:
  IoStatus initialize() override { return IoStatus::ok; }
  IoStatus validateAudioLink(PYXAVDevice&, const AudioLinkData&) override { return IoStatus::ok; }
  IoStatus prepareAudioLink(PYXAVDevice&, const AudioLinkData&) override { return IoStatus::ok; }
  IoStatus startAudioLink(PYXAVDevice&, const AudioLinkData& link) override {
    link_ = link;
    return IoStatus::ok;
  }
  IoStatus stopAudioLink(PYXAVDevice&, const AudioLinkData&) override {
    link_ = {};
    return IoStatus::ok;
  }
  IoStatus stopAudioLinkIfNeeded(PYXAVDevice& device, const AudioLinkData& link) override {
    return stopAudioLink(device, link);
  }
  IoStatus delegateRequest(u64) override { return IoStatus::ok; }
  IoStatus getAudioLinkData(PYXAVDevice&, AudioLinkData& link) override {
    link = link_;
    return link.format ? IoStatus::ok : IoStatus::not_ready;
  }
  u32 getDataLatency(PYXAVDevice&, const AudioLinkData&) override { return 42; }
  void close() override {}

 private:
  AudioLinkData link_{};
};
Sound sound;

class Cable : public PYXAVDevice {
  bool handleStart(ZLKService*) override { return true; }
};

// The link starts only once with pictures of this width, as with a bad cable.
constexpr u32 kUnreliableWidth = 400;

class Transmitter : public PYXAVController {
 public:
  constexpr Transmitter() = default;

  bool start(ZLKService* provider) override {
    return PYXAVController::start(provider) && addDevice(make<Cable>());
  }
  u32 getUnit() const override { return 1; }
  u32 getLocation() const override { return kAvExternal; }
  u32 getTransport() const override { return kAvHdmi; }
  IoStatus getPower(bool& on) override {
    on = has_power_;
    return IoStatus::ok;
  }
  IoStatus setPower(bool on) override {
    has_power_ = on;
    return IoStatus::ok;
  }
  bool getLinkStatus(const PYXAVDevice&, u32 kind) override { return kind == kAvVideo && is_running_; }
  IoStatus startLink(PYXAVDevice& device, LinkRecord& link) override {
    if (link.kind != kAvVideo) return PYXAVController::startLink(device, link);
    if (!has_power_) return IoStatus::io_error;
    if (link.video.timing.axes[0].active == kUnreliableWidth && std::exchange(is_cable_bad_, true))
      return IoStatus::io_error;
    wait_in_open_gate(kLinkTraining);
    link_ = link;
    is_running_ = true;
    return IoStatus::ok;
  }
  IoStatus stopLink(PYXAVDevice& device, LinkRecord& link) override {
    if (link.kind != kAvVideo) return PYXAVController::stopLink(device, link);
    is_running_ = false;
    return IoStatus::ok;
  }
  IoStatus getLinkData(PYXAVDevice& device, u32 kind, LinkRecord& link) override {
    if (kind != kAvVideo) return PYXAVController::getLinkData(device, kind, link);
    return is_running_ ? (link = link_, IoStatus::ok) : IoStatus::not_ready;
  }
  IoStatus readI2C(PYXAVDevice&, u32 address, u32 offset, std::span<std::byte> to) override {
    wait_in_open_gate(kTimePerByte * to.size());
    const auto edid = std::as_bytes(built_in_edid(false));
    if (address != 0x50 || offset + to.size() > edid.size()) return IoStatus::io_error;
    std::ranges::copy(edid.subspan(offset, to.size()), to.begin());
    return IoStatus::ok;
  }
  void forceHotPlugDetect() override;

 private:
  bool handleStart(ZLKService*) override { return true; }
  AudioLinkDelegate* createAudioLinkDelegate() override { return &sound; }

  // Waits while other requests of the host are executed.
  void wait_in_open_gate(u64 microseconds) { ignore(getWorkloop()->sleep(&link_, microseconds)); }
  static constexpr u64 kLinkTraining = 40'000, kTimePerByte = 90;  // in microseconds

  bool has_power_ = true, is_running_ = false, is_cable_bad_ = false;
  LinkRecord link_{.video = {}};
};

// Adds timings for small pictures. The display pipe supports all except the widest. The IDs differ from those of the
// television's own timings.
void add_small_timings(ZLKArray& to) {
  constexpr u32 kBlank = 64, kRate = 60, kFirstId = 1000;
  for (const auto& [width, height] :
       {std::pair{396u, 484u}, {576, 640}, {577, 484}, {kUnreliableWidth, 484}}) {
    TimingRecord record{};
    record.axes[0].active = width;
    record.axes[1].active = height;
    record.axes[0].front_porch = record.axes[1].front_porch = kBlank;
    record.pixel_clock = kRate * (width + kBlank) * (height + kBlank);
    PYXAV::completeTimingTotals(record);
    const auto timing = PYXAVVideoTimingElement::initWithData(record);
    timing->set_id(kFirstId + width);
    to.setObject(timing);
  }
}

class Television : public PYXAVService {
 public:
  IoStatus prepareLink(LinkRecord* link, u32 direction, u32) override {
    const IoStatus status = validateLink(*link, direction, 0);
    return status == IoStatus::ok ? handlePrepareLink(*link, direction, false) : status;
  }
  IoStatus startLink(LinkRecord* link, u32, u32) override { return device().startLink(*link); }
  IoStatus stopLink(LinkRecord* link, u32, u32) override { return device().stopLink(*link); }
  IoStatus completeLink(LinkRecord* link, u32 direction, u32) override {
    return handleCompleteLink(*link, direction, false);
  }
  IoStatus getLinkData(u32 kind, LinkRecord& link, u32 direction) override {
    return direction == kAvUpstream ? device().getLinkData(kind, link) : IoStatus::unsupported;
  }
  bool isLinkEnabled(u32 kind, u32 direction) const override {
    return direction == kAvUpstream && device().getLinkStatus(kind);
  }
  IoStatus setPower(bool on) override { return device().getController().setPower(on); }

 private:
  bool handleStart(ZLKService*) override { return true; }
  bool handleAddInterfaces() override {
    ignore(setPower(true));
    enumerateElements();
    sink_.visitElements();
    sink_.processElements();
    sink_.validateElements();
    sink_.copyFilteredVideoTimingElements();
    sink_.attributes.updateProductAttributes(sink_.topology);
    const auto array = [](const auto& elements) {
      auto objects = ZLKArray::create();
      for (const auto& element : elements) objects->setObject(element);
      return objects;
    };
    const auto properties = ZLKDictionary::create();
    const auto timings = array(sink_.timings);
    add_small_timings(*timings);
    properties->setObject("TimingElements", timings);
    properties->setObject("ColorElements", array(sink_.colours));
    properties->setObject("DisplayAttributes", sink_.attributes.display);
    properties->setObject("AudioElements", array(sink_.audio_formats));
    properties->setObject("AudioChannelLayoutElements", array(sink_.channel_layouts));
    properties->setObject("ProductAttributes", sink_.attributes.product_edid);
    properties->setObject("EDID UUID", getPropertyByName("EDID UUID"));
    return addInterface(createVideoInterface(), properties) == IoStatus::ok &&
           addInterface(createAudioInterface(), ZLKDictionary::withDictionary(*properties)) == IoStatus::ok;
  }
};

void Transmitter::forceHotPlugDetect() {
  const auto devices = copyDevices();
  for (const auto& device : *devices) {
    const auto displays = static_cast<ZLKService&>(*device).children();
    for (const auto& child : *displays)
      if (auto* const display = _ZLKDynamicCast<PYXAVService>(child.get()))
        ignore(display->restartInterfaces(PYXAVService::kRecovery));
  }
}

class LightSupply final : public VelkoPYXAVPowerController {
 public:
  constexpr LightSupply() = default;

  bool start(ZLKService* provider) override {
    // Both this service and the panel's service can switch the backlight's power. The firmware uses the one that
    // registers last, so this service waits until the panel's service has registered.
    panel_.watch([this] { registerService(); });
    return ZLKService::start(provider);
  }
  IoStatus assertReset(bool) override { return IoStatus::ok; }

 private:
  IoStatus handleSetPower(bool on, u64* earliest_light) override {
    constexpr u64 kUntilThere = 300'000;  // microseconds until the supply has started
    const auto panel = panel_.get();
    const IoStatus status = panel ? panel->setPower(on) : IoStatus::not_ready;
    if (on && earliest_light) *earliest_light = _ksq_timebase_now() + _ksq_timer_us_to_ticks(kUntilThere);
    return status;
  }

  WatchedService<VelkoPYXMIPIPowerController> panel_;
};

constinit Transmitter transmitter;
constinit LightSupply light_supply;

u32 match(ZLKService& service, const ZLKDriverRecord&) {
  const auto* const device = _ZLKDynamicCast<PYXAVDevice>(&service);
  return device && device->getTransport() == kAvHdmi;
}
Ref<ZLKService> start(ZLKService& provider, const ZLKDriverRecord&) {
  return ZLKService::attachAndStart(provider, make<Television>());
}
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord television_drivers[] = {
    make_static_driver(transmitter, ServiceId{100}, "hdmi-transmitter", ServiceId::platform_expert),
    make_static_driver(light_supply, ServiceId{102}, "light-supply", ServiceId::platform_expert),
    {.id = ServiceId{101}, .category = "television", .match = match, .start = start, .category_number = 101},
};

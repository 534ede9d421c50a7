// The transmitter of a display connection, as the services above it use it. It starts and stops links step by step and
// notifies the other services, reads the memory of the display, and stores the info frames that are sent between
// pictures. The controller accesses the hardware.
#pragma once
#include "display/av/controller.h"
#include "display/av/shared_service.h"

class PYXAVDevice : public SharedLinkService, public PYXAVDelegate, public RegisterSetOwner {
  KIT_CLASS(PYXAVDevice, ZLKService);

 public:
  bool init(Ref<ZLKDictionary> properties) override;
  bool start(ZLKService* provider) override;
  // Forwards messages to the child services.
  void message(u32 type, u64 argument, ZLKService& sender) override;

  IoStatus validateLink(LinkRecord& link) {
    return controller_->validateLink(*this, update_pixel_clock(link));
  }
  IoStatus prepareLink(LinkRecord& link) { return controller_->prepareLink(*this, update_pixel_clock(link)); }
  IoStatus startLink(LinkRecord& link);
  IoStatus didStartLink(LinkRecord& link);
  IoStatus updateLink(LinkRecord& link);
  IoStatus willStopLink(LinkRecord& link);
  IoStatus stopLink(LinkRecord& link);
  IoStatus stopLinkIfNeeded(LinkRecord& link) {
    return controller_->stopLinkIfNeeded(*this, update_pixel_clock(link));
  }

  bool getLinkStatus(u32 kind) const { return controller_->getLinkStatus(*this, kind); }
  IoStatus getLinkData(u32 kind, LinkRecord& link) { return controller_->getLinkData(*this, kind, link); }
  bool supportsLinkUpdate(u32 kind) const { return controller_->supportsLinkUpdate(*this, kind); }
  u32 getDataLatency(const LinkRecord& link) { return controller_->getDataLatency(*this, link); }

  IoStatus readI2C(u32 address, u32 offset, std::span<std::byte> to) {
    return controller_->readI2C(*this, address, offset, to);
  }
  IoStatus writeI2C(u32 address, u32 offset, std::span<const std::byte> from) {
    return controller_->writeI2C(*this, address, offset, from);
  }
  IoStatus readI2CByte(u32 address, u32 offset, std::byte& value) {
    return readI2C(address, offset, {&value, 1});
  }
  IoStatus writeI2CByte(u32 address, u32 offset, std::byte value) {
    return writeI2C(address, offset, {&value, 1});
  }
  IoStatus readEDIDBlock(u32 index, Ref<ZLKData>& data);  // reads a block of the display's EDID

  IoStatus setInfoFrame(const InfoFrame& frame);
  IoStatus clearInfoFrame(const InfoFrame& frame);
  IoStatus getInfoFrame(InfoFrame& frame);  // finds the frame with the type that `frame` contains

  // Reports to the controller how the tiles of the display are arranged. Despite the name, this is not only called when
  // the display was removed, but also when its description has been read. `topology` is empty if the display was
  // removed.
  void notifyRemoved(const SinkTopology& topology) { controller_->deviceRemoved(*this, topology); }
  IoStatus getDisplayAsleep(bool& is_asleep) { return controller_->getDisplayAsleep(is_asleep); }
  enum class LinkEnd : u32 { device = 1, controller = 2, both = 3 };
  CompressionCapabilities getDSCCapabilities(LinkEnd side) const;
  u32 getTransport() const { return controller_->getTransport(); }
  u32 getLocation() const override { return controller_->getLocation(); }
  u32 getUnit() const override { return controller_->getUnit(); }
  virtual IoStatus enableWorkarounds(const void*) { return IoStatus::unsupported; }
  virtual bool has_link_per_picture_slice() const {
    return false;
  }  // whether each slice of a picture has its own link
  bool isCECEnabled() const { return controller_->isCECEnabled(); }

  // `callback` is called when a subclass reports an event of the device.
  using Callback = std::function<void(PYXAVDevice& device)>;
  void setCallback(Callback callback) { callback_ = std::move(callback); }
  void invokeCallback() {
    if (callback_) callback_(*this);
  }

  PYXAVController& getController() const { return *controller_; }
  Ref<ZLKString> getName() const { return name_; }
  void setName(const char* name) { name_ = ZLKString::withCString(name); }

 protected:
  virtual Ref<PYXAVEventLog> createEventLog() const { return PYXAVEventLog::create("device"); }
  virtual bool handleStart(ZLKService* provider) = 0;

 private:
  static LinkRecord& update_pixel_clock(LinkRecord& link);
  template <typename Step>
  IoStatus run(const char* what, LinkRecord& link, u32 message, u32 command, Step step);
  InfoFrame* info_frame_slot(u32 type);
  void publish();

  Ref<PYXAVController> controller_;
  Ref<ZLKString> name_;
  Ref<PYXAVEventLog> event_log_;
  Callback callback_;
  // The active info frame of each type; protected by the gate of the device's workloop.
  std::array<InfoFrame, InfoFrame::kTypeCount> frames_{};
};

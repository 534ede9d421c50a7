// The display at the far end of a link: what it is and can do, and the interfaces through which the host drives it. The
// transmitter has power only while something uses it. What a display needs for its link, its own class says.
//
// Its state belongs to the gate.
#pragma once
#include "display/av/device.h"
#include "display/av/interface/interface.h"
#include "display/av/sink/limits.h"

class PYXAVService : public HeldService, public PYXAVDelegate {
  KIT_CLASS(PYXAVService, ZLKService);

 public:
  enum RestartReason : u32 { kNoReason = 0, kRecovery = 1, kCapabilitiesChanged = 3 };

  bool init(Ref<ZLKDictionary> properties) override;
  bool start(ZLKService* provider) override;
  void stop(ZLKService* provider) override;
  void willTerminate(ZLKService* provider) override;
  void message(u32 type, u64 argument, ZLKService& sender) override;  // and for those below it

  // The link, step by step.
  IoStatus validateLink(LinkRecord& link, u32 direction, u32 options = 0);
  virtual IoStatus prepareLink(LinkRecord* link, u32 direction, u32 options) = 0;
  virtual IoStatus startLink(LinkRecord* link, u32 direction, u32 options) = 0;
  virtual IoStatus didStartLink(LinkRecord* link, u32 direction, u32 options);
  virtual IoStatus updateLink(LinkRecord*, u32, u32) { return IoStatus::unsupported; }
  virtual IoStatus willStopLink(LinkRecord* link, u32 direction, u32 options);
  virtual IoStatus stopLink(LinkRecord* link, u32 direction, u32 options) = 0;
  virtual IoStatus completeLink(LinkRecord* link, u32 direction, u32 options) = 0;
  virtual IoStatus getLinkData(u32 kind, LinkRecord& link, u32 direction) = 0;
  virtual bool isLinkEnabled(u32 kind, u32 direction) const = 0;
  bool isLinkActive(u32 direction) const;
  virtual bool supportsSource(u32 /*kind*/, u32 direction) const { return direction == kAvUpstream; }
  u32 getLinkType(u32 direction) const;

  // The host's interfaces, one of each kind: they come and go with the display's sleep.
  bool addInterfaces();
  void removeInterfaces();
  IoStatus restartInterfaces(RestartReason reason);
  Ref<PYXAVInterface> copyInterface(u32 kind) const;
  IoStatus wakeDisplay();
  IoStatus sleepDisplay();

  virtual IoStatus setPower(bool on) = 0;
  void updateIdlePowerOff(bool immediately);

  IoStatus readI2C(u32 address, u32 offset, std::span<std::byte> to);
  IoStatus writeI2C(u32 address, u32 offset, std::span<const std::byte> from);
  IoStatus startInfoFrame(const InfoFrame& frame, bool flag);
  IoStatus stopInfoFrame(const InfoFrame& frame, bool flag);
  IoStatus getInfoFrame(InfoFrame& frame, u32 direction);
  void setPhysicalAddress(u16 address);
  Ref<ZLKData> getPhysicalAddressData() const { return physical_address_; }
  virtual Ref<ZLKData> getEDID() const { return nullptr; }
  virtual IoStatus setVirtualEDIDMode(u8, Ref<ZLKData>) { return IoStatus::unsupported; }
  CompressionCapabilities getDSCCapabilities(bool default_only) const;

  // What only built-in panels can do.
  virtual bool supportsPSR() const { return false; }
  virtual IoStatus enterPSR() { return IoStatus::unsupported; }
  virtual IoStatus exitPSR() { return IoStatus::unsupported; }
  virtual IoStatus setHIFAEnabled(bool) { return IoStatus::unsupported; }
  virtual IoStatus setVSHValue(u32) { return IoStatus::unsupported; }
  virtual IoStatus sramUpdate(const void*) { return IoStatus::unsupported; }
  virtual IoStatus enableBrightnessControl(bool) { return IoStatus::unsupported; }
  virtual IoStatus setBrightnessLevel(u32) { return IoStatus::unsupported; }
  virtual IoStatus enableSWMPR(bool) { return IoStatus::unsupported; }
  virtual IoStatus setScreenVirtualTemperature(u32) { return IoStatus::unsupported; }

  u32 getLocation() const override { return device_->getLocation(); }
  u32 getUnit() const override { return device_->getUnit(); }
  void addRegisterSet(const char* name, const PYXAVRegisterSet::Range& range,
                      PYXAVRegisterSet::Reader reader);

 protected:
  virtual bool handleStart(ZLKService* provider) = 0;
  virtual void handleStop() {}
  virtual bool handleAddInterfaces() = 0;  // by addInterface
  virtual IoStatus validateLinkHook(LinkRecord&, u32, u32) { return IoStatus::ok; }

  IoStatus addInterface(Ref<PYXAVInterface> interface, Ref<ZLKDictionary> properties);
  PYXAVDevice& device() const { return *device_; }

  AVLogSettings log_;
  SinkLimits limits_;
  u32 sink_type_ = kAvDisplayPort;  // AVTransport

 private:
  enum class Restart : u32 { idle, scheduled, removing, waiting, adding };

  void publish();
  void publish_links();
  IoStatus handle_message(u32 type);

  void wait_for_changes();
  template <typename Change>
  IoStatus change_interfaces(Change change);
  void remove_interface(u32 kind);
  void handleRemoveInterfaces();
  IoStatus handleWakeDisplay();
  void restart_step();

  bool isTransmitterIdle() const;
  void transmitterIsBusy();
  void transmitterIsIdle(bool immediately);
  void transmitterIsIdleDueToUnplug();
  void power_off_after(u32 milliseconds);
  void powerOffOccurred();

  Ref<PYXAVDevice> device_;
  Ref<ZLKArray> register_sets_;
  Ref<PYXAVEventLog> event_log_;
  Ref<ZLKData> physical_address_;
  std::array<Ref<PYXAVInterface>, 2> interfaces_;  // by kind
  Ref<PYXAVAsyncEventSource> power_off_, restart_;
  bool are_changing_ = false;  // the interfaces
  Restart restart_state_ = Restart::idle;
  RestartReason restart_reason_ = kNoReason;
};

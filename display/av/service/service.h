// The display at the end of a link: its abilities, and the interfaces through which the host controls it. The
// transmitter is powered only while something uses it. Subclasses define what specific displays need for their link.
//
// The state of the service is protected by its gate.
#pragma once
#include "display/av/device.h"
#include "display/av/hdmi/error_monitor.h"
#include "display/av/interface/interface.h"
#include "display/av/sink/sink.h"

class PYXAVService : public SharedLinkService,
                     public PYXAVDelegate,
                     public RegisterSetOwner,
                     public SinkPort,
                     private HDMIErrorMonitor::Owner {
  KIT_CLASS(PYXAVService, ZLKService);

 public:
  enum RestartReason : u32 { kNoReason = 0, kRecovery = 1, kCapabilitiesChanged = 3 };

  bool init(Ref<ZLKDictionary> properties) override;
  bool start(ZLKService* provider) override;
  void stop(ZLKService* provider) override;
  void willTerminate(ZLKService* provider) override;
  // Puts the display to sleep or wakes it if the message says so, and forwards messages to the child services.
  void message(u32 type, u64 argument, ZLKService& sender) override;

  // The steps in which the host checks, starts, changes and stops a link
  IoStatus validateLink(LinkRecord& link, u32 direction, u32 options) override;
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
  u32 getDataLatency(const LinkRecord& link) { return device_->getDataLatency(link); }
  bool supportsSource(u32 /*kind*/, u32 direction) const override { return direction == kAvUpstream; }
  u32 getLinkType(u32 direction) const;
  u32 getTransport() const override { return device_->getTransport(); }

  // The host's interfaces, one for each kind of link. They are removed while the display sleeps.
  bool addInterfaces();
  void removeInterfaces();
  IoStatus restartInterfaces(RestartReason reason);
  Ref<PYXAVInterface> copyInterface(u32 kind) const;
  IoStatus wakeDisplay();
  IoStatus sleepDisplay();

  virtual IoStatus setPower(bool on) = 0;
  void updateIdlePowerOff(bool immediately);

  IoStatus readI2C(u32 address, u32 offset, std::span<std::byte> to) override;
  IoStatus writeI2C(u32 address, u32 offset, std::span<const std::byte> from);
  IoStatus readI2CByte(u32 address, u32 offset, std::byte& value) {
    return readI2C(address, offset, {&value, 1});
  }
  IoStatus writeI2CByte(u32 address, u32 offset, std::byte value) {
    return writeI2C(address, offset, {&value, 1});
  }
  // Enables workarounds for a specific class of displays. Null only causes a log message.
  IoStatus enableWorkarounds(const void* workarounds);
  IoStatus startInfoFrame(const InfoFrame& frame, bool flag);
  IoStatus stopInfoFrame(const InfoFrame& frame, bool flag);
  IoStatus getInfoFrame(InfoFrame& frame, u32 direction);
  void setPhysicalAddress(u16 address) override;
  Ref<ZLKObject> getPhysicalAddressData() const { return getPropertyByName("Physical Address"); }
  CompressionCapabilities getDSCCapabilities(bool default_only) const override;

  // The EDID of the display. `setVirtualEDIDMode` replaces it by `edid` or, if `edid` is null, by a built-in one. Mode
  // 0 selects the display's own EDID again.
  const PYXAVSink& sink() const { return sink_; }
  Ref<ZLKData> getEDID() const { return sink_.edid; }
  IoStatus readEDIDBlock(u32 index, Ref<ZLKData>& block) { return device_->readEDIDBlock(index, block); }
  void setVirtualEDIDMode(u8 mode, Ref<ZLKData> edid);

  // Sets the metadata of HDR pictures, or removes it if null.
  IoStatus setHDRStaticMetadata(Ref<ZLKObject> metadata);
  s32 getLinkQuality();  // in percent; negative: unknown
  IoStatus copyHDMICharacterErrorCounts(HDMIErrorMonitor::Counts& counts);
  bool probeSinkSupportsSCDC();
  const SinkTopology* getTileRecord() const;  // null if the picture is not tiled

  // Features that only built-in panels support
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

 protected:
  virtual Ref<PYXAVEventLog> createEventLog() const { return PYXAVEventLog::create("service"); }
  virtual bool handleStart(ZLKService* provider) = 0;
  virtual void handleStop() {}
  virtual bool handleAddInterfaces() = 0;  // calls `addInterface`
  // Execute the transmitter's part of `prepareLink`, `didStartLink`, `willStopLink` and `completeLink`. They do nothing
  // if `is_done` is true, because the caller has already executed this part. The transmitter receives power before the
  // link is prepared, and loses it some time after the link is complete.
  IoStatus handlePrepareLink(LinkRecord& link, u32 direction, bool is_done);
  IoStatus handleDidStartLink(LinkRecord& link, u32 /*direction*/, bool is_done) {
    return is_done ? IoStatus::ok : device_->didStartLink(link);
  }
  IoStatus handleWillStopLink(LinkRecord& link, u32 /*direction*/, bool is_done) {
    return is_done ? IoStatus::ok : device_->willStopLink(link);
  }
  IoStatus handleCompleteLink(LinkRecord& link, u32 direction, bool is_done);
  virtual IoStatus validateLinkHook(LinkRecord&, u32, u32) { return IoStatus::ok; }

  void enumerateElements();  // reads the timings, colour modes and audio formats of the display
  // Adds an interface with properties that the display has provided. Does nothing if `interface` is null, see
  // createAudioInterface().
  IoStatus addInterface(Ref<PYXAVInterface> interface, Ref<ZLKDictionary> properties);
  Ref<PYXAVInterface> createVideoInterface() const;
  Ref<PYXAVInterface> createAudioInterface() const;  // null if the display has no audio
  bool usesSliceVideoInterface() const { return getTileRecord() && device_->has_link_per_picture_slice(); }
  PYXAVDevice& device() const { return *device_; }

  // Features that only HDMI transmitters support
  virtual IoStatus isHDMIScramblingEnabled(bool&) { return IoStatus::unsupported; }
  virtual IoStatus isSCDCTransactionsEnabled(bool&) { return IoStatus::unsupported; }
  virtual IoStatus isHDMILinkStatusMonitoringEnabled(bool&) { return IoStatus::unsupported; }

  PYXAVSink sink_{*this};
  HDMIErrorMonitor errors_{*this, log_};

 private:
  enum class RestartState : u32 { idle, scheduled, removing_interfaces, waiting, adding_interfaces };

  void publish_interface_properties();
  void publish_link_properties();
  void publish_display_properties();
  void publish_hdmi_properties();

  const ZLKObject* object() const override { return this; }
  void publish(const char* key, Ref<ZLKObject> value) override;
  void notifyRemoved(const SinkTopology& topology) override { device_->notifyRemoved(topology); }

  bool start_error_monitor();
  void schedule_error_check(u64 microseconds) override { error_checks_->signalAfter(microseconds); }
  void recover_from_errors() override { ignore(restartInterfaces(kRecovery)); }
  IoStatus replace_hdr_metadata(const Ref<ZLKObject>& metadata);
  IoStatus handle_message(u32 type);

  void wait_for_interface_changes();
  template <typename Change>
  IoStatus run_interface_change(Change change);
  void removeInterface(u32 kind);
  void handleRemoveInterfaces();
  IoStatus handleWakeDisplay();
  IoStatus handleSleepDisplay() {
    removeInterfaces();
    return IoStatus::ok;
  }
  void continue_restart();

  bool isTransmitterIdle() const;
  void transmitterIsBusy();
  void transmitterIsIdle(bool immediately);
  void transmitterIsIdleDueToUnplug();
  void schedule_power_off(const char* caller, u32 milliseconds);
  void powerOffOccurred();

  Ref<PYXAVDevice> device_;
  Ref<PYXAVEventLog> event_log_;
  std::array<Ref<PYXAVInterface>, 2> interfaces_;  // one interface for each kind of link
  Ref<PYXAVAsyncEventSource> power_off_, restart_;
  Ref<PYXAVAsyncEventSource> error_checks_, error_injection_;  // null if the link has no such function
  HDMIErrorInjector injector_;
  Ref<ZLKObject> hdr_metadata_;
  Ref<ZLKData> virtual_edid_;  // used while `virtual_edid_mode_` is not 0
  u8 virtual_edid_mode_ = 0;
  bool has_probed_scdc_ = false, has_scdc_ = false;
  bool are_changing_ = false;  // whether interfaces are being added or removed
  RestartState restart_state_ = RestartState::idle;
  RestartReason restart_reason_ = kNoReason;
};

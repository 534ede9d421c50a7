// The root service of a link. It controls the transmitter, manages the devices that are connected to it, and decides
// which links are possible. Classes for specific hardware override what differs; everything else has a default here.
#pragma once
#include "display/av/base/event_log.h"
#include "display/av/base/log.h"
#include "display/av/base/messages.h"
#include "display/av/base/register_set.h"
#include "display/av/host/ep_client.h"
#include "display/av/link/compression.h"
#include "display/av/link/info_frame.h"
#include "display/av/link/topology.h"

class PYXAVDevice;

// Controls the hardware that transmits the sound of a link. No image has such hardware.
class AudioLinkDelegate {
 public:
  virtual ~AudioLinkDelegate() = default;
  virtual IoStatus initialize() = 0;
  virtual IoStatus validateAudioLink(PYXAVDevice& device, const AudioLinkData& link) = 0;
  virtual IoStatus prepareAudioLink(PYXAVDevice& device, const AudioLinkData& link) = 0;
  virtual IoStatus startAudioLink(PYXAVDevice& device, const AudioLinkData& link) = 0;
  virtual IoStatus stopAudioLink(PYXAVDevice& device, const AudioLinkData& link) = 0;
  virtual IoStatus stopAudioLinkIfNeeded(PYXAVDevice& device, const AudioLinkData& link) = 0;
  virtual IoStatus delegateRequest(u64 argument) = 0;
  virtual IoStatus getAudioLinkData(PYXAVDevice& device, AudioLinkData& link) = 0;
  virtual u32 getDataLatency(PYXAVDevice& device, const AudioLinkData& link) = 0;
  virtual void close() = 0;
};

class PYXAVController : public ZLKService, public PYXAVDelegate, public RegisterSetOwner {
  KIT_CLASS(PYXAVController, ZLKService);

 public:
  bool init(Ref<ZLKDictionary> properties) override;
  bool start(ZLKService* provider) override;

  // The steps of a link, in this order. `updateLink` is called only if the parameters of a running link change.
  virtual IoStatus validateLink(PYXAVDevice& device, LinkRecord& link);
  virtual IoStatus prepareLink(PYXAVDevice& device, LinkRecord& link);
  virtual IoStatus startLink(PYXAVDevice& device, LinkRecord& link);
  virtual IoStatus didStartLink(PYXAVDevice& device, LinkRecord& link);
  virtual IoStatus updateLink(PYXAVDevice& device, LinkRecord& link);
  virtual IoStatus willStopLink(PYXAVDevice& device, LinkRecord& link);
  virtual IoStatus stopLink(PYXAVDevice& device, LinkRecord& link);
  // The last step, `completeLink` in the services. Stops the link only if it is still active, because the host may have
  // skipped `stopLink`.
  virtual IoStatus stopLinkIfNeeded(PYXAVDevice& device, LinkRecord& link);

  virtual bool getLinkStatus(const PYXAVDevice& device, u32 kind) = 0;  // whether the link is active
  virtual IoStatus getLinkData(PYXAVDevice& device, u32 kind, LinkRecord& link);
  virtual bool supportsLinkUpdate(const PYXAVDevice&, u32) { return false; }
  virtual bool supportsLinkKind(const PYXAVDevice&, u32 kind) const;
  virtual u32 getDataLatency(PYXAVDevice& device, const LinkRecord& link);
  IoStatus delegateRequest(u64 argument);

  virtual u32 getTransport() const = 0;
  virtual IoStatus getPower(bool& on) = 0;
  virtual IoStatus setPower(bool on) = 0;
  virtual IoStatus getParticipatesPowerManagement(bool&) { return IoStatus::unsupported; }
  virtual IoStatus getDefaultPowerState(bool&) { return IoStatus::unsupported; }
  virtual bool supportsDSC() const { return false; }
  virtual CompressionCapabilities getDSCCapabilities() const { return {}; }
  virtual IoStatus readI2C(PYXAVDevice&, u32, u32, std::span<std::byte>) { return IoStatus::unsupported; }
  virtual IoStatus writeI2C(PYXAVDevice&, u32, u32, std::span<const std::byte>) {
    return IoStatus::unsupported;
  }
  virtual void deviceRemoved(PYXAVDevice&, const SinkTopology&) {}
  virtual void forceHotPlugDetect() { AV_DETAIL(kAvLifecycle, "forceHotPlugDetect", "Unsupported"); }
  virtual IoStatus setVirtualDeviceMode(bool) { return IoStatus::unsupported; }
  bool isCECEnabled() const { return has_control_; }
  bool synchronize();  // returns when all calls that were running in the gate have ended

  // `wakeDisplay` and `sleepDisplay` send three messages to all child services: the change will happen, it happens, and
  // it has happened.
  IoStatus wakeDisplay();
  IoStatus sleepDisplay();
  IoStatus getDisplayAsleep(bool& is_asleep);

  // `addDevice` and `removeDevice` run in the gate. A device that fails to start is removed.
  bool addDevice(Ref<PYXAVDevice> device);
  void removeDevice(PYXAVDevice& device);
  void removeAllDevices();
  bool hasDevice(const PYXAVDevice& device) const;
  Ref<ZLKArray> copyDevices();

  // Notify the hosts of an event of a device.
  void notifyDeviceEventA(PYXAVDevice& device) { notify(kAvDeviceEventA, device); }
  void notifyDeviceEventB(PYXAVDevice& device) { notify(kAvDeviceEventB, device); }
  void notifyDeviceStartFailed(PYXAVDevice& device) { notify(kAvDeviceStartFailed, device); }

  u32 getUnit() const override { return 0; }

 protected:
  virtual Ref<PYXAVEventLog> createEventLog() const { return PYXAVEventLog::create("controller"); }
  virtual bool handleStart(ZLKService* provider) = 0;  // starts the hardware
  // Returns an object that must outlive the controller, or null.
  virtual AudioLinkDelegate* createAudioLinkDelegate() { return nullptr; }
  virtual bool openAuxiliaryProviders();
  void closeAuxiliaryProviders();
  AudioLinkDelegate* getLinkDelegate(u32 kind) const { return kind == kAvAudio ? audio_ : nullptr; }

  AVLogSettings log_;

 private:
  void read_audio_limits(const ZLKService* provider);
  // Returns null if the link is within the limits, otherwise the reason.
  const char* find_exceeded_limit(const AudioLinkData& link) const;
  void publish();
  void notify(AVMessage message, PYXAVDevice& device);
  void set_display_asleep(bool is_asleep, std::initializer_list<AVMessage> messages, u32 command);

  struct {
    u32 max, min;
  } sample_rate_{48'000, 48'000}, sample_size_{24, 16}, channels_{8, 1};
  Ref<ZLKArray> devices_;
  Ref<PYXAVEventLog> event_log_;
  AudioLinkDelegate* audio_ = nullptr;
  u32 adding_ = 0;  // number of devices that are being added
  bool has_control_ = false, is_asleep_ = false;
};

#include "display/av/controller.h"

#include <cstdio>

#include "common/reader.h"
#include "display/av/base/dictionary.h"
#include "display/av/device.h"
#include "display/platform/boot_args.h"

class PYXAVControllerEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVControllerEPClient, PYXAVEPClient);

 public:
  bool start(ZLKService* provider) override;
};

namespace {
template <typename Get>
void write_boolean(AVRecord& record, Get get) {
  bool value = false;
  record.set(0, get(value));
  record.set(1, u64{value});
}

constexpr AVCommand kControllerCommands[] = {
    {"SetPower", 32, handle_av_command<[](PYXAVController& it, AVRecord& record) {
       record.set(0, it.setPower(record.get<u64>(1) != 0));
     }>},
    {"GetPower", 32, handle_av_command<[](PYXAVController& it, AVRecord& record) {
       write_boolean(record, [&](bool& on) { return it.getPower(on); });
     }>},
    {"WakeDisplay", 16,
     handle_av_command<[](PYXAVController& it, AVRecord& record) { record.set(0, it.wakeDisplay()); }>},
    {"SleepDisplay", 16,
     handle_av_command<[](PYXAVController& it, AVRecord& record) { record.set(0, it.sleepDisplay()); }>},
    {"ForceHotPlugDetect", 16, handle_av_command<[](PYXAVController& it, AVRecord& record) {
       it.forceHotPlugDetect();
       record.set(0, IoStatus::ok);
     }>},
    {"SetVirtualDeviceMode", 32, handle_av_command<[](PYXAVController& it, AVRecord& record) {
       record.set(0, it.setVirtualDeviceMode(record.get<u64>(1) != 0));
     }>},
    {"GetParticipatesPowerManagement", 32, handle_av_command<[](PYXAVController& it, AVRecord& record) {
       write_boolean(record, [&](bool& value) { return it.getParticipatesPowerManagement(value); });
     }>},
    {"GetDefaultPowerState", 32, handle_av_command<[](PYXAVController& it, AVRecord& record) {
       write_boolean(record, [&](bool& on) { return it.getDefaultPowerState(on); });
     }>},
};

u32 read_u32_property(const ZLKService* service, const char* key, u32 default_value) {
  const auto data = service ? _ZLKDynamicCast<ZLKData>(service->getPropertyByName(key)) : nullptr;
  return data && data->getLength() >= sizeof(u32) ? Reader(data->bytes()).read<u32>() : default_value;
}
}  // namespace

bool PYXAVControllerEPClient::start(ZLKService* provider) {
  return startClient<PYXAVController>(provider, kControllerCommands);
}

bool PYXAVController::init(Ref<ZLKDictionary> properties) {
  log_.read(AVClass::controller);
  devices_ = ZLKArray::create();
  return ZLKService::init(std::move(properties));
}

bool PYXAVController::start(ZLKService* provider) {
  ZLKService::start(provider);
  event_log_ = createEventLog();
  register_sets_ = ZLKArray::create();
  has_control_ = boot_arg("hdmi_cec_enabled", read_u32_property(provider, "hdmi_cec_enabled", 0));
  publish();
  if (!handleStart(provider) || !openAuxiliaryProviders()) return false;
  read_audio_limits(provider);
  setPropertyByName("Location", ZLKString::withCStringNoCopy(PYXAV::location_name(getLocation())));
  setPropertyByName("Transport", ZLKString::withCStringNoCopy(PYXAV::link_type_name(getTransport())));
  setPropertyByName("SupportsDSC", zlk_boolean(supportsDSC()));
  if (!PYXAVEPClient::createStaticClient(*this, make<PYXAVControllerEPClient>(), "pyxav-controller-zorc",
                                         "pyxav-controller-ep", getUnit())) {
    AV_LOG(kAvError, "start", "not started");
    return false;
  }
  registerService();
  return true;
}

void PYXAVController::publish() {
  setPropertyByName("Power", PYXAV::computed_boolean([this](bool& on) { return getPower(on); }));
  setPropertyByName("DisplayAsleep", ZLKSerializer::withCallback([this](ZLKSerialize& output) {
                      return PYXAV::serializeBoolean(output, is_asleep_);
                    }));
  setPropertyByName("EventLog", event_log_);
  setPropertyByName("RegisterSets", register_sets_);
}

void PYXAVController::read_audio_limits(const ZLKService* provider) {
  const struct {
    const char* key;
    u32& limit;
  } limits[] = {{"av_min_sample_rate_lpcm", sample_rate_.min}, {"av_max_sample_rate_lpcm", sample_rate_.max},
                {"av_min_sample_size_lpcm", sample_size_.min}, {"av_max_sample_size_lpcm", sample_size_.max},
                {"av_min_channel_count_lpcm", channels_.min},  {"av_max_channel_count_lpcm", channels_.max}};
  for (const auto& [key, limit] : limits) {
    limit = read_u32_property(provider, key, limit);
    if (const u32 requested = boot_arg(key, 0)) limit = requested;
    setNumberProperty(key, limit);
  }
  AV_DETAIL(kAvLifecycle, "setAudioLimits", "_audio_max_sample_rate_lpcm=%d _audio_min_sample_rate_lpcm=%d",
            sample_rate_.max, sample_rate_.min);
  AV_DETAIL(kAvLifecycle, "setAudioLimits", "_audio_max_sample_size_lpcm=%d _audio_min_sample_size_lpcm=%d",
            sample_size_.max, sample_size_.min);
  AV_DETAIL(kAvLifecycle, "setAudioLimits",
            "_audio_max_channel_count_lpcm=%d _audio_min_channel_count_lpcm=%d", channels_.max,
            channels_.min);
}

bool PYXAVController::openAuxiliaryProviders() {
  audio_ = createAudioLinkDelegate();
  if (!audio_) {
    AV_LOG(kAvInfo, "openAuxiliaryProviders", "No audio link delegate configured.");
    return true;
  }
  const IoStatus status = audio_->initialize();
  if (status != IoStatus::ok)
    AV_LOG(kAvError, "start", "failed to initialize audio link delegate: ret=0x%08x",
           static_cast<u32>(status));
  return status == IoStatus::ok;
}
void PYXAVController::closeAuxiliaryProviders() {
  if (AudioLinkDelegate* const audio = std::exchange(audio_, nullptr)) audio->close();
}

bool PYXAVController::synchronize() {
  return getWorkloop()->runAction([] { return true; });
}

// --- Devices of the link ---------------------------------------------------------------------------------------------

// Notifies the hosts of an event of a device. The message's argument is the address of the device, which is also a part
// of the name by which the host identifies the device.
void PYXAVController::notify(AVMessage message, PYXAVDevice& device) {
  send_to_all(kChildren, message, reinterpret_cast<u64>(&device));
}

Ref<ZLKArray> PYXAVController::copyDevices() {
  return getWorkloop()->runAction([this] { return ZLKArray::withArray(*devices_); });
}

bool PYXAVController::hasDevice(const PYXAVDevice& device) const { return devices_->containsObject(device); }

bool PYXAVController::addDevice(Ref<PYXAVDevice> device) {
  return getWorkloop()->runAction([&] {
    ++adding_;
    const auto add = [&] {
      if (hasDevice(*device)) {
        AV_LOG(kAvError, "addDeviceGated", "already added");
        return false;
      }
      if (!device->init(nullptr) || !device->attach(*this)) {
        AV_LOG(kAvError, "addDeviceGated", "failed attaching");
        return false;
      }
      char name[24];
      std::snprintf(name, sizeof name, "%08x", static_cast<u32>(reinterpret_cast<u64>(device.get())));
      device->setName(name);
      AV_DETAIL(kAvLifecycle, "addDeviceGated", "starting device");
      if (!device->start(this)) {
        device->detach(*this);
        AV_LOG(kAvError, "addDeviceGated", "not started");
        notifyDeviceStartFailed(*device);
        return false;
      }
      devices_->setObject(device);
      notify(kAvDeviceAdded, *device);
      return true;
    };
    const bool is_started = add();
    if (--adding_ == 0) ZLKWorkloop::wakeup(&adding_);
    AV_DETAIL(kAvLifecycle, "addDeviceGated", "power=%d device=%p attached=%d started=%d", 0,
              static_cast<void*>(device.get()), device->getProvider().get() == this, is_started);
    if (is_started) AV_LOG(kAvError, "addDevice", "bool ret=%d", is_started);
    return is_started;
  });
}

namespace {
// Closes all sessions in which hosts use `service` or the services below it. Needed after the hardware was removed,
// because a host might not close its sessions.
void close_host_sessions(ZLKService& service) {
  service.applyToRelations(close_host_sessions, ZLKService::kChildren);
  if (auto* const client = _ZLKDynamicCast<PYXAVEPClient>(&service)) client->close(*client);
}
}  // namespace

void PYXAVController::removeDevice(PYXAVDevice& device) {
  const Ref<PYXAVDevice> held(&device);
  const auto workloop = getWorkloop();
  workloop->runAction([&] {
    while (adding_) ignore(workloop->sleep(&adding_));
    if (!hasDevice(device)) return;
    deviceRemoved(device, {});
    devices_->removeObject(device);
    device.end();
    close_host_sessions(device);
    notify(kAvDeviceRemoved, device);
  });
}

void PYXAVController::removeAllDevices() {
  const auto devices = copyDevices();
  for (const auto& device : *devices) removeDevice(static_cast<PYXAVDevice&>(*device));
}

// --- Sleep and wake-up of the display --------------------------------------------------------------------------------

void PYXAVController::set_display_asleep(bool is_asleep, std::initializer_list<AVMessage> messages,
                                         u32 command) {
  getWorkloop()->runAction([&] {
    is_asleep_ = is_asleep;
    for (const AVMessage message : messages) send_to_all(kChildren, message, 0);
    event_log_->logCommand(IoStatus::ok, command);
  });
}
IoStatus PYXAVController::sleepDisplay() {
  set_display_asleep(true, {kAvWillSleepDisplay, kAvSleepDisplay, kAvDidSleepDisplay},
                     kAvSleepDisplayCommand);
  return IoStatus::ok;
}
IoStatus PYXAVController::wakeDisplay() {
  set_display_asleep(false, {kAvWillWakeDisplay, kAvWakeDisplay, kAvDidWakeDisplay}, kAvWakeDisplayCommand);
  return IoStatus::ok;
}
IoStatus PYXAVController::getDisplayAsleep(bool& is_asleep) {
  return getWorkloop()->runAction([&] {
    is_asleep = is_asleep_;
    return IoStatus::ok;
  });
}

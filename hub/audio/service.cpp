#include "hub/audio/service.h"

#include "common/bytes.h"
#include "hub/audio/build_time.h"
#include "hub/audio/controller.h"
#include "hub/audio/failure.h"
#include "hub/audio/graph/chain.h"
#include "hub/audio/node_commands.h"
#include "hub/audio/playback/mixer.h"
#include "hub/audio/protocol.h"
#include "hub/audio/trace.h"
#include "hub/framework/log.h"
#include "hub/framework/patches.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"
#include "kernel/image/version.h"

namespace {
constexpr u32 kDisableNodesFlag = 1u << 31;  // bit of `hub_patch_audio_debug` that disables all nodes

// Returns whether kDisableNodesFlag disables the node. This bit disables all nodes except the audio chains, so that the
// host can diagnose the rest of the image without audio.
bool is_disabled(const AudioNodeBase& node) {
  return hub_patch_audio_debug.value & kDisableNodesFlag &&
         std::ranges::none_of(kAudioChains,
                              [&](AudioNodeId chain) { return audio_node_record(chain).node() == &node; });
}

class AudioService final : public HMXService {
 public:
  IoStatus init(RunLoop&) override {
    run_loop = &run_loop_;
    run_loop_.init("audio", nullptr, kStackSize, kPriority);
    static constexpr AudioNodeRecord kOwnPlace{'cntl', 'cntl', false, nullptr};
    controller_.set_record(kOwnPlace);
    ignore(controller_.init(run_loop_));
    AudioNodeBase::link_nodes_to_table();
    for_each_node([&](AudioNodeBase& node) {
      const IoStatus status = node.init(run_loop_);
      if (status == IoStatus::ok) return node.start();
      HMX_log(kLogAudioError, "Cntl() node '%s' failed to init, status 0x%x",
              FourCharacterText(node.record->identifier).text, static_cast<u32>(status));
    });
    hints_.init<&AudioService::forward_wake_hint>(this);
    run_loop_.addEventSource(hints_);
    retry_.init<&AudioService::retry_failed_operations>(this);
    run_loop_.addEventSource(retry_);
    return IoStatus::ok;
  }

  void systemReady(RunLoop&) override {
    run_loop_.run([this] { handle_system_ready(); });
  }

  void notify(const Notification& notification) override {
    if (notification.kind != Notification::controller_link) return HMXService::notify(notification);
    for_each_node([](AudioNodeBase& node) { node.on_controller_ready(); });
  }

  // Notifies the nodes before the host sleeps, and when it reads reports again.
  void endpointNotificationCallback(HMXEndpoint& from, EndpointEvent event, HostPowerState power) override {
    const bool reads = power == HostPowerState::on;
    if (event == EndpointEvent::power && (reads || power == HostPowerState::going_to_sleep))
      for_each_node([=](AudioNodeBase& node) { node.host_power_changed(reads); });
    HMXService::endpointNotificationCallback(from, event, power);
  }

  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    return key == kTag ? HMXService::getProperty(key, out, client) : controller_.getProperty(key, out);
  }
  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    return controller_.has_property(key) ? controller_.setProperty(key, data)
                                         : HMXService::setProperty(key, data, client);
  }

  // Handles requests from inside the image, which can contain callbacks. Requests from outside are set as properties of
  // the chain that they name.
  void handleMessage(HMX_command& command) override {
    if (command.client) return HMXService::handleMessage(command);
    if (command.code == kPowerRequest)
      return HMX_command_complete(command, handle_power_request(command.data));
    if (command.code == kHapticRequest)
      return HMX_command_complete(command, handle_play_request(command.data));
    HMXService::handleMessage(command);
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    switch (code) {
      case kNodeCommand: return handle_node_command(data, out);
      case kHapticSignal:
        if (data.empty()) return log_node_failure(IoStatus::bad_argument);
        return log_node_failure(FailureKind::pointer, "hapticsMgr", IoStatus::unsupported);
      case kUnusedCommand1:
      case kUnusedCommand2:
      case kUnusedCommand3: return IoStatus::unsupported;
      case kPowerRequest: return dispatch_request(kPowerRequests, data);
      case kHapticRequest: return dispatch_request(kPlayRequest, data);
      default:
        HMX_log(kLogAudioError, "unknown command code: 0x%x\n", code);
        return HMXService::processCommand(code, data, out);
    }
  }

  IoStatus register_for_hints() {
    if (receives_hints_) return IoStatus::ok;
    ServiceRecord* const hints = HMX_service_find_by_name("wakehint");
    if (!hints) return log_node_failure(FailureKind::pointer, "wakeHint", IoStatus::no_mapping);
    const auto signal = [](void* source, const HMX_report&) {
      static_cast<RunLoopEventSource*>(source)->signal();
    };
    const IoStatus status = HMX_service_register_data_callback(hints, signal, &hints_, this);
    if (status != IoStatus::ok) return log_node_failure(status);
    HMX_log(kLogDebug, "wakeHint registered");
    receives_hints_ = true;
    return status;
  }

  void schedule_audio_node_retry() {
    constexpr u64 kFirstPause = 100'000;  // in microseconds
    pause_ = kFirstPause;
    retry_.signal_after(pause_);
  }

 private:
  static constexpr u64 kStackSize = 4096;
  static constexpr u32 kPriority = 17;

  template <typename Action>
  static void for_each_node(Action action) {
    ignore(kAllAudioNodes.forEach([&](AudioNodeBase& node) {
      if (!is_disabled(node)) action(node);
      return IoStatus::ok;
    }));
  }
  void handle_system_ready() {
    for_each_node([](AudioNodeBase& node) { node.ready(); });
    HMX_log(kLogDebug, "%s %s (built %s) debug 0x%x ready!!", record->name, KSQ_version_identity,
            audio_build_time, u32{hub_patch_audio_debug.value});
    if (hub_patch_audio_debug.value & kDisableNodesFlag)
      HMX_log(kLogAudioError, "bev-audio ZOMBIE MODE - system may be unstable!!!\n");
  }
  void forward_wake_hint() {
    trace(AudioEvent::wrist_raised, 'cntl');
    for_each_node([](AudioNodeBase& node) { node.wakeHint(); });
    trace(AudioEvent::wrist_raise_handled, 'cntl');
    HMX_log(kLogDebug, "Cntl::_wakeHint() handled");
  }

  // Repeats operations that have failed. If they fail permanently, the intervals between the attempts increase.
  void retry_failed_operations() {
    constexpr u64 kMaxPauseTime = 60'000'000;
    const u64 pause = std::exchange(pause_, 0);
    for_each_node([](AudioNodeBase& node) { node.retry_failed_operations(); });
    if (!pause_) return;
    pause_ = std::min(2 * pause, kMaxPauseTime);
    retry_.signal_after(pause_);
  }

  // A request begins with the identifier of a chain. Setting the request as this chain's property executes it.
  static IoStatus dispatch_request(u32 property, Bytes request) {
    if (request.size() < sizeof(ClientPowerRequest))
      return log_node_failure(FailureKind::condition,
                              property == kPlayRequest ? "!(sizeof(ClientPlayHapticRequest) > inBufferSize)"
                                                       : "!(sizeof(ClientPowerRequest) > inBufferSize)",
                              IoStatus::bad_argument);
    return setDeviceProperty(Reader(request).read<u32>(), property, request);
  }

  static IoStatus handle_power_request(Bytes data) {
    Reader reader(data);
    const auto request = reader.read<ClientPowerRequest>();
    if (reader.failed()) return IoStatus::bad_argument;
    if (AudioChain* const chain = AudioChain::find(request.chain)) return chain->request_power(request);
    if (request.completion) request.completion(static_cast<u32>(IoStatus::no_device), request);
    return IoStatus::no_device;
  }
  static IoStatus handle_play_request(Bytes data) {
    ClientPlayHapticRequest request{};
    if (!read_play_request(data, request)) return IoStatus::bad_argument;
    AudioChain* const chain = AudioChain::find(request.chain);
    return chain ? chain->play(request) : IoStatus::no_device;
  }

  RunLoop run_loop_;
  AudioControllerNode controller_;
  RunLoopEventSource hints_{};
  bool receives_hints_ = false;
  TimerRunLoopEventSource retry_{};
  u64 pause_ = 0;  // microseconds until failed operations are repeated; 0: no node has requested this
};

constinit AudioService audio;
}  // namespace

SERVICE(audio, audio);

IoStatus getDeviceProperty(u32 identifier, u32 property, Writer& out) {
  constexpr u32 kState = 100;
  const AudioNodeBase* const node = kAllAudioNodes.findByIdentifier(identifier);
  IoStatus status = IoStatus::ok;
  if (!node)
    status = log_node_failure(FailureKind::pointer, "pDevice", IoStatus::no_device);
  else if (property == kState && is_disabled(*node))
    status = out.write(u32{'zomb'}) ? IoStatus::ok : IoStatus::bad_argument;
  else
    audio.run_loop->call([&] { status = node->getProperty(property, out); });
  if (status != IoStatus::ok)
    HMX_log(kLogAudioError, "Cntl::getDeviceProperty('%s', %d, ...) failed, status 0x%x",
            FourCharacterText(identifier).text, property, static_cast<u32>(status));
  return status;
}

// Runs the action on the audio run loop, unless the host has disabled the node.
template <typename Action>
static IoStatus with_node(u32 identifier, Action action) {
  AudioNodeBase* const node = kAllAudioNodes.findByIdentifier(identifier);
  if (!node) return log_node_failure(FailureKind::pointer, "pDevice", IoStatus::no_device);
  if (is_disabled(*node)) return IoStatus::offline;
  IoStatus status = IoStatus::ok;
  audio.run_loop->call([&] { status = action(*node); });
  return status;
}

IoStatus setDeviceProperty(u32 identifier, u32 property, Bytes data) {
  const IoStatus status =
      data.size() < sizeof(u32)
          ? IoStatus::bad_argument
          : with_node(identifier, [&](AudioNodeBase& node) { return node.setProperty(property, data); });
  if (status != IoStatus::ok)
    HMX_log(kLogAudioError, "Cntl::setDeviceProperty('%s', %d, ...) failed, status 0x%x",
            FourCharacterText(identifier).text, property, static_cast<u32>(status));
  return status;
}

template <typename Action>
static IoStatus access_registers(const char* operation, u32 identifier, Bytes address, Bytes data,
                                 Action action) {
  const char* const missing = address.empty() ? "!(inAddressSize == 0)"
                              : data.empty()  ? "!(inDataSize == 0)"
                                              : nullptr;
  const IoStatus status =
      missing ? log_node_failure(FailureKind::condition, missing, IoStatus::bad_argument, operation)
              : with_node(identifier, action);
  if (status != IoStatus::ok && status != IoStatus::not_running)
    HMX_log(kLogAudioError, "Cntl::%s('%s', %zu, %p, ...) failed, status 0x%x", operation,
            FourCharacterText(identifier).text, address.size(), static_cast<const void*>(address.data()),
            static_cast<u32>(status));
  return status;
}
IoStatus readRegister(u32 identifier, Bytes address, std::span<std::byte> data) {
  return access_registers(__func__, identifier, address, data,
                          [&](AudioNodeBase& node) { return node.readRegister(address, data); });
}
IoStatus writeRegister(u32 identifier, Bytes address, Bytes data) {
  return access_registers(__func__, identifier, address, data,
                          [&](AudioNodeBase& node) { return node.writeRegister(address, data); });
}

IoStatus request_audio_state(u32 chain, AudioState state, u32 sequence) {
  const ClientPowerRequest request{
      .chain = chain, .sequence = sequence, .state = state_code(state), .parameter = 3};
  return setDeviceProperty(chain, kPowerRequests, bytes_of(request));
}

IoStatus registerForWakeHint() { return audio.register_for_hints(); }
void schedule_audio_node_retry() { audio.schedule_audio_node_retry(); }

#include "hub/audio/service.h"

#include "common/bytes.h"
#include "hub/audio/graph/chain.h"
#include "hub/audio/node_commands.h"
#include "hub/audio/playback/mixer.h"
#include "hub/audio/protocol.h"
#include "hub/audio/trace.h"
#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/patches.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"
#include "kernel/boot/version.h"

namespace {
constexpr u32 kPowerRequests = 202;  // a property of chains
constexpr u32 kZombies = 1u << 31;   // of the debug options

// To look at the rest of the image without audio, the host may put all nodes aside; chains stay.
bool is_aside(const AudioNodeBase& node) {
  return hub_patch_audio_debug.value & kZombies && std::ranges::none_of(kAudioChains, [&](AudioPlace chain) {
           return audio_record(chain).node() == &node;
         });
}

class AudioService final : public HMXService {
 public:
  IoStatus init(RunLoop&) override {
    run_loop = &run_loop_;
    run_loop_.init("audio", nullptr, kStack, kPriority);
    for (const AudioNodeRecord& record : all_audio_nodes())
      if (AudioNodeBase* const node = record.node()) node->record = &record;
    for_nodes([&](AudioNodeBase& node) {
      if (const IoStatus status = node.init(run_loop_); status != IoStatus::ok)
        HMX_log(kLogError, "Cntl() node '%s' failed to init, status 0x%x",
                FourCharacters(node.record->identifier).text, static_cast<u32>(status));
    });
    hints_.init<&AudioService::tell_of_hint>(this);
    run_loop_.addEventSource(hints_);
    return IoStatus::ok;
  }

  void systemReady(RunLoop&) override {
    run_loop_.call([] { for_nodes([](AudioNodeBase& node) { node.ready(); }); });
    HMX_log(kLogDebug, "%s %s debug 0x%x ready!!", record->name, KSQ_client_version_string,
            u32{hub_patch_audio_debug.value});
    if (hub_patch_audio_debug.value & kZombies)
      HMX_log(kLogError, "bev-audio ZOMBIE MODE - system may be unstable!!!\n");
  }

  void notify(const Notification& notification) override {
    if (notification.kind != Notification::controller_link) return HMXService::notify(notification);
    for_nodes([](AudioNodeBase& node) { node.controllerReady(); });
  }

  void endpointPowerChanged(HMXEndpoint&, bool is_awake) override {
    for_nodes([=](AudioNodeBase& node) { node.hostPowerChanged(is_awake); });
  }

  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    const auto answer = [&](u32 value) { return out.write(value) ? IoStatus::ok : IoStatus::bad_argument; };
    const auto answer_text = [&](std::string_view text, u64 size) {  // with a zero behind it
      if (out.left() < size) return IoStatus::bad_argument;
      const std::span field = out.rest().first(size);
      std::ranges::fill(field, u8{0});
      std::ranges::copy(text.substr(0, size - 1), field.begin());
      out.skip(size);
      return IoStatus::ok;
    };
    switch (key) {
      case kControllerId: return answer('cntl');
      case kNodeCount: return answer(static_cast<u32>(all_audio_nodes().size()));
      case kClientManagerCount: return answer(std::size(kAudioChains));
      case kFirmwareVersion: return answer_text(KSQ_version_identity, 7);
      case kFirmwareBuildInfo: return answer_text(KSQ_client_version_string, 61);
      case kPlatformName: return answer_text("watch", 16);
      case kRevision: return answer(2);
      case kClientManagerList: return list_chains(out);
      case kVoiceListener:
      case kNodeIndexInfo:
      case kExposureListener:
      case kProviderListener: return IoStatus::ok;
      default: return HMXService::getProperty(key, out, client);
    }
  }

  // Who listens to the microphone is part of the image: an address that comes from outside is never called.
  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    if (key >= kControllerId && key <= kProviderListener) return IoStatus::not_writable;
    return HMXService::setProperty(key, data, client);
  }

  // Requests from outside become properties of the chain that they name; only the image's own may name a function too.
  void handleMessage(HMX_command& command) override {
    if (command.client) return HMXService::handleMessage(command);
    if (command.code == kPowerRequest)
      return HMX_command_complete(command, take_own_power_request(command.data));
    if (command.code == kHapticRequest)
      return HMX_command_complete(command, take_own_play_request(command.data));
    HMXService::handleMessage(command);
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    switch (code) {
      case kNodeCommand: return take_node_command(data, out);
      case kHapticSignal: return data.empty() ? IoStatus::bad_argument : IoStatus::unsupported;
      case kPowerRequest: return take_request(kPowerRequests, data);
      case kHapticRequest: return take_request(kPlayRequest, data);
      default:
        HMX_log(kLogError, "unknown command code: 0x%x\n", code);
        return HMXService::processCommand(code, data, out);
    }
  }

  IoStatus register_for_hints() {
    if (hears_hints_) return IoStatus::ok;
    ServiceRecord* const hints = HMX_service_find_by_name("wakehint");
    if (!hints) return HMX_failure(IoStatus::no_mapping);
    const auto signal = [](void* source, const HMX_report&) {
      static_cast<RunLoopEventSource*>(source)->signal();
    };
    const IoStatus status = HMX_service_register_data_callback(hints, signal, &hints_, this);
    if (status != IoStatus::ok) return HMX_failure(status);
    HMX_log(kLogDebug, "wakeHint registered");
    return hears_hints_ = true, status;
  }

 private:
  static constexpr u64 kStack = 4096;
  static constexpr u32 kPriority = 17;

  template <typename Action>
  static void for_nodes(Action action) {
    for (const AudioNodeRecord& record : all_audio_nodes())
      if (AudioNodeBase* const node = record.node(); node && !is_aside(*node)) action(*node);
  }
  void tell_of_hint() {
    for_nodes([](AudioNodeBase& node) { node.wakeHint(); });
    HMX_log(kLogDebug, "Cntl::_wakeHint() handled");
  }

  // How many, and who.
  static IoStatus list_chains(Writer& out) {
    if (out.left() <= sizeof(u32) * (std::size(kAudioChains) + 1)) return IoStatus::no_space;
    out.write(static_cast<u32>(std::size(kAudioChains)));
    for (const AudioPlace chain : kAudioChains) out.write(audio_record(chain).identifier);
    return IoStatus::ok;
  }

  // It begins with the one that is asked.
  static IoStatus take_request(u32 property, Bytes request) {
    if (request.size() < sizeof(ClientPowerRequest)) return IoStatus::bad_argument;
    return setDeviceProperty(Reader(request).read<u32>(), property, request);
  }

  static IoStatus take_own_power_request(Bytes data) {
    Reader reader(data);
    const auto request = reader.read<ClientPowerRequest>();
    if (reader.failed()) return IoStatus::bad_argument;
    AudioChain* const chain = AudioChain::find(request.chain);
    trace(AudioEvent::power_asked, request.chain, request.sequence, chain ? code_of(chain->state()) : 0,
          request.state);
    const IoStatus status = chain ? chain->requestPower(request) : IoStatus::no_device;
    trace(AudioEvent::power_answered, request.chain, request.sequence, 0, static_cast<u32>(status));
    if (request.completion) request.completion(static_cast<u32>(status), request);
    return status;
  }
  static IoStatus take_own_play_request(Bytes data) {
    ClientPlayHapticRequest request{};
    if (!read_play_request(data, request)) return IoStatus::bad_argument;
    AudioChain* const chain = AudioChain::find(request.chain);
    return chain ? chain->play(request) : IoStatus::no_device;
  }

  RunLoop run_loop_;
  RunLoopEventSource hints_{};
  bool hears_hints_ = false;
};

constinit AudioService audio;
}  // namespace

SERVICE(audio, audio);

IoStatus getDeviceProperty(u32 identifier, u32 property, Writer& out) {
  constexpr u32 kState = 100;
  const AudioNodeBase* const node = find_audio_node(identifier);
  IoStatus status = IoStatus::no_device;
  if (node && property == kState && is_aside(*node))
    return out.write(u32{'zomb'}) ? IoStatus::ok : IoStatus::bad_argument;
  if (node) audio.run_loop->call([&] { status = node->getProperty(property, out); });
  if (status != IoStatus::ok)
    HMX_log(kLogError, "Cntl::getDeviceProperty('%s', %d, ...) failed, status 0x%x",
            FourCharacters(identifier).text, property, static_cast<u32>(status));
  return status;
}

// On the audio run loop, unless the host has put the node aside.
template <typename Action>
static IoStatus with_node(u32 identifier, Action action) {
  AudioNodeBase* const node = find_audio_node(identifier);
  if (!node) return IoStatus::no_device;
  if (is_aside(*node)) return IoStatus::offline;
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
    HMX_log(kLogError, "Cntl::setDeviceProperty('%s', %d, ...) failed, status 0x%x",
            FourCharacters(identifier).text, property, static_cast<u32>(status));
  return status;
}

static void log_register_failure(const char* operation, u32 node, Bytes address, IoStatus status) {
  if (status != IoStatus::ok && status != IoStatus::not_running)
    HMX_log(kLogError, "Cntl::%s('%s', %zu, %p, ...) failed, status 0x%x", operation,
            FourCharacters(node).text, address.size(), static_cast<const void*>(address.data()),
            static_cast<u32>(status));
}
IoStatus readRegister(u32 identifier, Bytes address, std::span<std::byte> data) {
  const IoStatus status =
      data.empty()
          ? IoStatus::bad_argument
          : with_node(identifier, [&](AudioNodeBase& node) { return node.readRegister(address, data); });
  log_register_failure("readRegister", identifier, address, status);
  return status;
}
IoStatus writeRegister(u32 identifier, Bytes address, Bytes data) {
  const IoStatus status =
      data.empty()
          ? IoStatus::bad_argument
          : with_node(identifier, [&](AudioNodeBase& node) { return node.writeRegister(address, data); });
  log_register_failure("writeRegister", identifier, address, status);
  return status;
}

IoStatus request_audio_state(u32 chain, AudioState state) {
  const ClientPowerRequest request{.chain = chain, .state = code_of(state), .parameter = 3};
  return setDeviceProperty(chain, kPowerRequests, bytes_of(request));
}

void publish_audio(u64 time, Bytes report) {
  HMX_service_publish(audio.record, kAudioReport, 0, time, report);
}

void send_audio_history(AudioStreamPosition last, bool is_plain, Bytes first, Bytes second) {
  static u32 sequence;
  constexpr u32 kReason = 17;
  if (!audio.endpoint) return;
  const u32 samples = static_cast<u32>(first.size() + second.size());
  last.length = samples + sizeof last;
  const AudioPacket packet{.kind = AudioPacketKind::history,
                           .sequence = is_plain ? 0 : ++sequence,
                           .time = HMX_get_time(),
                           .length = sizeof packet};
  const RingPart packet_part = is_plain ? RingPart{} : bytes_of(packet);
  const HMX_report_header header = HMX_report_header_init(is_plain ? kAudioReport : kAudioHistoryReport,
                                                          sizeof last + packet_part.size() + samples);
  const RingPart parts[] = {bytes_of(header), bytes_of(last), packet_part, first, second};
  if (!audio.endpoint->adapter.sendReport(*audio.record, kReason, 0, parts))
    HMX_log(kLogError, "%s: what was heard before is lost", audio.record->name);
}

IoStatus register_for_wake_hints() { return audio.register_for_hints(); }

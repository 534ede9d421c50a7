// Chain 'aohp': plays haptic waveforms. Clients can request power separately for each amplifier, and the chain is
// powered while at least one request is active. It runs while a waveform is played. When playback ends, for whatever
// reason, the client that has started it is notified.
#include "hub/audio/failure.h"
#include "hub/audio/graph/chain.h"
#include "hub/audio/playback/mixer.h"
#include "hub/audio/trace.h"
#include "hub/framework/services/registry.h"

namespace {
using enum AudioNodeId;

class DetentChain final : public AudioChain {
 public:
  constexpr DetentChain()
      : AudioChain({.up = {am12, grdy, bhap, shim, krov, hpct, dtdt},
                    .down = {am12, dtdt, hpct, krov, grdy, bhap, shim},
                    .listed = {am12, krov, hpct, dtdt, shim, grdy, bhap}}) {}

  void ready() override {
    HMX_service_broadcast_notification({.kind = Notification::audio_haptics, .code = 1});
  }

  IoStatus play(const ClientPlayHapticRequest& request) override {
    trace(AudioEvent::play_requested, record->identifier, request.request);
    const IoStatus status = begin(request);
    if (status != IoStatus::ok) complete_request(request, status);
    return status;
  }

  void handleEvent(IoStatus status) override {
    if (is_playing_) finish(status);
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  IoStatus handle_power_request(const ClientPowerRequest& request, AudioState wanted) override {
    if (wanted < AudioState::idle) return IoStatus::bad_argument;
    const u32 amplifier = std::min(channelIndexForKey(request.amplifier), kUnknownAmplifierIndex);
    PowerRequests& requests = requests_of_client(request);
    AudioState& requested = requests.states[amplifier];
    const AudioState before = std::exchange(requested, std::min(wanted, AudioState::powered));
    // A client ends its own playback when it withdraws its last request for power, even if the other client still needs
    // power.
    if (is_playing_ && &requests == &requests_of_client(request_) && before == AudioState::powered &&
        requests.highest() < AudioState::powered)
      finish(IoStatus::aborted);
    const IoStatus status = apply_requested_states(wanted);
    if (status != IoStatus::ok && wanted > before) {
      requested = before;
      ignore(apply_requested_states());
    }
    return status;
  }

  void log_failed_step(const AudioNodeRecord& node, AudioState, IoStatus status) const override {
    log_failed_call(node, "requestStateChange(id, inNewState, outPending)", status);
  }

  // Plays a request that was set as a property. Such a request can come from outside the image, so its callback is
  // removed: the address cannot be trusted.
  static IoStatus set_play_request(AudioNodeBase& node, Bytes data) {
    DetentChain& chain = static_cast<DetentChain&>(node);
    ClientPlayHapticRequest request{};
    if (!read_play_request(data, request)) {
      const IoStatus status = chain.check_ready_to_play();
      if (status != IoStatus::ok) return status;
      return log_node_failure(FailureKind::condition, "!(sizeof(mPlayHapticRequestBuf) < inPropertyDataSize)",
                              IoStatus::bad_argument);
    }
    request.completion = nullptr;
    return chain.play(request);
  }

  // Also ends the playback, and drops the requests of all clients.
  IoStatus forceResetNodes() override {
    manager_ = host_ = {};
    handleEvent(IoStatus::aborted);
    return AudioChain::forceResetNodes();
  }

  // Applies the power requests. They do not end the current playback, unless they switch the power off. Only the newest
  // request, `newest`, can switch the chain to the state `running`, because no playback can start in this state.
  IoStatus apply_requested_states(AudioState newest = AudioState::idle) {
    const AudioState wanted = std::max(highest_request(), newest);
    if (!is_playing_) return request_state(wanted);
    if (wanted >= AudioState::powered) return IoStatus::ok;
    finish(IoStatus::aborted);
    return state() == wanted ? IoStatus::ok : request_state(wanted);
  }

  IoStatus check_ready_to_play() const {
    if (is_changing_state())
      return log_node_failure(FailureKind::condition,
                              "mPropertyTable[ClientManagerProperties::kState].value == "
                              "mPropertyTable[ClientManagerProperties::kRequestedState].value",
                              IoStatus::busy);
    if (state() != AudioState::powered)
      return log_node_failure(FailureKind::condition,
                              "kStatePowered == mPropertyTable[ClientManagerProperties::kState].value",
                              IoStatus::not_ready);
    return IoStatus::ok;
  }

  IoStatus begin(const ClientPlayHapticRequest& request) {
    IoStatus status = check_ready_to_play();
    if (status != IoStatus::ok) return status;
    status = log_node_failure(FailureKind::call,
                              "assetNode->setProperty(VelkoBEVAudioAssetManagerProperties::kPlayRequest, "
                              "mCurrentPlayHapticRequest, sizeof(mPlayHapticRequestBuf))",
                              audio_node(bhap)->setProperty(kPrepareToPlayProperty, bytes_of(request)));
    if (status == IoStatus::ok)
      status = log_node_failure(FailureKind::call, "_performStateChange(kStateRunning, fPending)",
                                request_state(AudioState::running));
    if (status != IoStatus::ok) return status;
    request_ = request;
    is_playing_ = true;
    return log_node_failure(FailureKind::call, "ioNode->processData()", audio_node(grdy)->processData());
  }

  // Ends the playback. The client may send its next request from within the callback.
  void finish(IoStatus status) {
    is_playing_ = false;
    ignore(request_state(highest_request()));
    complete_request(request_, status);
  }
  static void complete_request(const ClientPlayHapticRequest& request, IoStatus status) {
    trace(AudioEvent::play_request_answered, request.chain, request.request, 0, static_cast<u32>(status));
    if (request.completion) request.completion(static_cast<u32>(status), request);
  }

  static constexpr u32 kUnknownAmplifierIndex = ClientPlayHapticRequest::kMaxEntries;
  struct PowerRequests {  // the state that a client requests for each amplifier, at most `powered`
    std::array<AudioState, kUnknownAmplifierIndex + 1> states{AudioState::idle, AudioState::idle,
                                                              AudioState::idle};
    AudioState highest() const { return std::ranges::max(states); }
  };
  // The haptics manager's requests have a callback, and the host's requests have none.
  PowerRequests& requests_of_client(const auto& request) { return request.completion ? manager_ : host_; }
  AudioState highest_request() const { return std::max(manager_.highest(), host_.highest()); }

  // Separate, so that neither client switches off an amplifier that the other needs.
  PowerRequests manager_, host_;
  bool is_playing_ = false;
  ClientPlayHapticRequest request_{};
};

constinit const NodeProperties DetentChain::kProperties{
    .inherited = &AudioChain::kProperties,
    .own = {readable_property<&DetentChain::request_>(kPlayRequest, set_play_request)},
};

constinit DetentChain detents;
}  // namespace

AUDIO_NODE(aohp, detents);

#include "hub/audio/graph/chain.h"

#include <cstdio>
#include <cstring>

#include "hub/audio/failure.h"
#include "hub/audio/trace.h"
#include "hub/framework/log.h"

constinit const NodeProperties AudioChain::kProperties{
    .inherited = &AudioNodeBase::kProperties,
    .own =
        {
            writable_property<&AudioChain::is_powered_manually_, &AudioChain::set_powered>(kPreWarmed),
            writable_property<&AudioChain::runs_manually_, &AudioChain::setRunning>(kIORunning),
            writable_property<&AudioChain::is_enabled_, &AudioChain::setEnable>(kEnable),
            readable_property<&AudioChain::state_>(kChainState, set_state),
            readable_property<&AudioChain::requested_>(kChainRequestedState),
            writable_property<&AudioChain::request_, &AudioChain::setPowerRequest>(kPowerRequests),
            {kChainNodes, get_node_list, nullptr},
        },
};

IoStatus AudioChain::get_node_list(const AudioNodeBase& node, Writer& out) {
  const AudioNodeSequence& nodes = static_cast<const AudioChain&>(node).order_.listed;
  return NodeSet({nodes.begin(), nodes.end()}).toSelector32Vec(out);
}

bool AudioChain::is_any_output_powered() {
  using enum AudioNodeId;
  return std::ranges::any_of(std::array{hpai, aph, apa, aohp}, [](AudioNodeId node_id) {
    const auto* const chain = static_cast<const AudioChain*>(audio_node_record(node_id).node());
    return chain && chain->state() >= AudioState::powered;
  });
}

IoStatus AudioChain::init(RunLoop&) {
  if (const IoStatus status = kClientManagers.findOrdByIdentifier(record->identifier, client_);
      status != IoStatus::ok)
    return status;
  for (const AudioNodeId node_id : order_.up)
    if (AudioNode* const node = audio_node(node_id))
      if (const IoStatus status = node->registerClientManager(client_); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

AudioChain* AudioChain::find(u32 identifier) {
  return static_cast<AudioChain*>(kClientManagers.findByIdentifier(identifier));
}

IoStatus AudioChain::request_power(const ClientPowerRequest& request) {
  const AudioState before = state_;
  request_ = request;
  request_.completion = nullptr;
  request_.context = nullptr;
  trace(AudioEvent::power_requested, record->identifier, request.sequence, state_code(before), request.state);
  const auto wanted = find_audio_state(request.state);
  const IoStatus status =
      wanted ? handle_power_request(request, *wanted)
             : log_node_failure(FailureKind::condition, "abs(curSt.ord() - reqSt.ord()) <= 1",
                                IoStatus::not_permitted, "_processSingleStepStateChange");
  request_ = {};
  if (status != IoStatus::ok)
    HMX_log(kLogAudioError, "Client req to change state '%s'->'%s' failed with 0x%x, cur req state '%s'",
            FourCharacterText(state_code(before)).text, FourCharacterText(request.state).text,
            static_cast<u32>(status), FourCharacterText(state_code(requested_)).text);
  if (!request.chain) return status;  // requests without a chain do not come from a client
  trace(AudioEvent::power_request_answered, request.chain, request.sequence, 0, static_cast<u32>(status));
  if (request.completion) request.completion(static_cast<u32>(status), request);
  return status;
}

IoStatus AudioChain::handle_power_request(const ClientPowerRequest&, AudioState wanted) {
  return request_state(wanted);
}

// Executes a power request that was set as a property. Such a request can come from outside the image, so its callback
// is removed: the address cannot be trusted.
IoStatus AudioChain::setPowerRequest(const ClientPowerRequest& request) {
  ClientPowerRequest harmless = request;
  harmless.completion = nullptr;
  return log_node_failure(
      FailureKind::call,
      "_processStateChangeRequest(ClientPowerRequestInst::FromPropertyData(inPropertyData, "
      "inPropertyDataSize, ret))",
      request_power(harmless));
}

bool AudioChain::is_complete() const {
  return std::ranges::all_of(order_.up, [](AudioNodeId node_id) { return audio_node(node_id) != nullptr; });
}
AudioState AudioChain::lowest_requested_state() const {
  AudioState lowest = AudioState::running;
  for (const AudioNodeId node_id : order_.up)
    lowest = std::min(lowest, audio_node(node_id)->requested_state_without_override(client_));
  return lowest;
}

IoStatus AudioChain::request_state(AudioState wanted) {
  if (wanted < AudioState::idle) return IoStatus::bad_argument;
  if (!is_complete()) return IoStatus::no_device;
  if (is_changing_) {
    HMX_log(kLogAudioError, "Chain cannot perform power change when busy");
    return IoStatus::busy;
  }
  is_changing_ = true;
  IoStatus status = IoStatus::ok;
  // Another chain may have reset some of this chain's nodes. In this case, first lower all other nodes to the state of
  // the lowest one.
  const AudioState start = std::min(wanted, lowest_requested_state());
  while (state_ > start) status = first_failure(status, lower_state(next_state_towards(state_, start)));
  while (state_ < wanted && status == IoStatus::ok) status = raise_state(next_state_towards(state_, wanted));
  requested_ = state_;
  is_changing_ = false;
  return status;
}

IoStatus AudioChain::checkNodesReady(AudioState next) const {
  for (const AudioNodeId node_id : order_.up)
    if (const IoStatus status = audio_node(node_id)->checkIfReadyForStateChange(client_, next);
        status != IoStatus::ok)
      return status;
  return IoStatus::ok;
}

static constexpr char kStateChangeFunctionName[] = "_performStateChange";

void AudioChain::log_failed_step(const AudioNodeRecord&, AudioState, IoStatus status) const {
  ignore(log_node_failure(FailureKind::call, "an->requestStateChange(getIdentifier(), inNewState, fPending)",
                          status, kStateChangeFunctionName));
}
void AudioChain::log_failed_call(const AudioNodeRecord& node, const char* call, IoStatus status) {
  const FourCharacterText name(node.identifier);
  char text[80];
  std::snprintf(text, sizeof text, "%.*s.%s", static_cast<int>(std::strcspn(name.text, " ")), name.text,
                call);
  ignore(log_node_failure(FailureKind::call, text, status, kStateChangeFunctionName));
}

IoStatus AudioChain::request_node_state(AudioNodeId node, AudioState next) const {
  const IoStatus status = audio_node(node)->requestStateChange(client_, next);
  if (status != IoStatus::ok) log_failed_step(audio_node_record(node), next, status);
  return status;
}

IoStatus AudioChain::raise_state(AudioState next) {
  if (const IoStatus status = checkNodesReady(next); status != IoStatus::ok) return status;
  requested_ = next;
  for (auto node_id = order_.up.begin(); node_id != order_.up.end(); ++node_id) {
    const IoStatus status = request_node_state(*node_id, next);
    if (status == IoStatus::ok) continue;
    while (node_id != order_.up.begin()) ignore(audio_node(*--node_id)->requestStateChange(client_, state_));
    return status;
  }
  state_ = next;
  return IoStatus::ok;
}

IoStatus AudioChain::lower_state(AudioState next) {
  requested_ = next;
  IoStatus status = IoStatus::ok;
  for (const AudioNodeId node_id : order_.down)
    if (audio_node(node_id)->requested_state_without_override(client_) > next)
      status = first_failure(status, request_node_state(node_id, next));
  state_ = next;
  return status;
}

// Resets all nodes to idle. During a state change, nodes cannot be reset, so the chain only requests the state idle.
IoStatus AudioChain::forceResetNodes() {
  IoStatus status = request_state(AudioState::idle);
  if (is_changing_ || !is_complete()) return status;
  for (const AudioNodeId node_id : order_.down)
    status = first_failure(status, audio_node(node_id)->forceReset());
  is_powered_manually_ = runs_manually_ = 0;
  return status;
}
// Sets the state property, which the host can only use to reset the chain to idle. Other states need a power request.
IoStatus AudioChain::set_state(AudioNodeBase& node, Bytes data) {
  return Reader(data).read<u32>() == state_code(AudioState::idle)
             ? static_cast<AudioChain&>(node).forceResetNodes()
             : IoStatus::not_permitted;
}

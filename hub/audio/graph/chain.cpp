#include "hub/audio/graph/chain.h"

#include "hub/audio/failure.h"
#include "hub/framework/log.h"

constinit const NodeProperties AudioChain::kProperties{
    .inherited = &AudioNodeBase::kProperties,
    .own =
        {
            readable<&AudioChain::state_>(200),
            readable<&AudioChain::requested_state>(201),
            writable<&AudioChain::request_, &AudioChain::setPowerRequest>(202),
            {203, get_node_list, nullptr},
        },
};

// How many, and who.
IoStatus AudioChain::get_node_list(const AudioNodeBase& node, Writer& out) {
  const AudioSequence& nodes = static_cast<const AudioChain&>(node).order_.up;
  if (out.left() <= sizeof(u32) * (nodes.size() + 1)) return IoStatus::no_space;
  out.write(nodes.size());
  for (const AudioPlace place : nodes) out.write(audio_record(place).identifier);
  return IoStatus::ok;
}

bool AudioChain::is_any_output_powered() {
  using enum AudioPlace;
  return std::ranges::any_of(std::array{hpai, aph, apa, aohp}, [](AudioPlace place) {
    const auto* const chain = static_cast<const AudioChain*>(audio_record(place).node());
    return chain && chain->state() >= AudioState::powered;
  });
}

IoStatus AudioChain::init(RunLoop&) {
  const auto is_this = [this](AudioPlace place) { return audio_record(place).node() == this; };
  client_ = static_cast<u32>(std::ranges::find_if(kAudioChains, is_this) - std::begin(kAudioChains));
  for (const AudioPlace place : order_.up)
    if (AudioNode* const node = audio_node(place))
      if (const IoStatus status = node->registerClientManager(client_); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

AudioChain* AudioChain::find(u32 identifier) {
  for (const AudioPlace chain : kAudioChains)
    if (const AudioNodeRecord& record = audio_record(chain); record.identifier == identifier)
      return static_cast<AudioChain*>(record.node());
  return nullptr;
}

IoStatus AudioChain::requestPower(const ClientPowerRequest& request) {
  const auto wanted = find_audio_state(request.state);
  return wanted ? requestState(*wanted) : IoStatus::bad_argument;
}

// Who sets a property may be outside the image, so that no function is called.
IoStatus AudioChain::setPowerRequest(const ClientPowerRequest& request) {
  const AudioState before = state_;
  const IoStatus status = requestPower(request);
  if (status != IoStatus::ok)
    HMX_log(kLogError, "Client req to change state '%s'->'%s' failed with 0x%x, cur req state '%s'",
            FourCharacters(code_of(before)).text, FourCharacters(request.state).text,
            static_cast<u32>(status), FourCharacters(code_of(state_)).text);
  return status;
}

bool AudioChain::is_complete() const {
  return std::ranges::all_of(order_.up, [](AudioPlace place) { return audio_node(place) != nullptr; });
}

IoStatus AudioChain::requestState(AudioState wanted) {
  if (wanted < AudioState::idle) return IoStatus::bad_argument;
  if (!is_complete()) return IoStatus::no_device;
  if (is_moving_) {
    HMX_log(kLogError, "Chain cannot perform power change when busy");
    return IoStatus::busy;
  }
  is_moving_ = true;
  IoStatus status = IoStatus::ok;
  while (state_ < wanted && status == IoStatus::ok) status = climb(next_step(state_, wanted));
  while (state_ > wanted) status = first_failure(status, descend(next_step(state_, wanted)));
  is_moving_ = false;
  return status;
}

IoStatus AudioChain::forceReset() {
  if (is_moving_) return IoStatus::busy;
  for (const AudioPlace place : order_.down)
    if (AudioNode* const node = audio_node(place)) node->forceReset();
  state_ = AudioState::idle;
  return IoStatus::ok;
}

IoStatus AudioChain::climb(AudioState next) {
  for (auto place = order_.up.begin(); place != order_.up.end(); ++place) {
    const IoStatus status = audio_node(*place)->requestStateChange(client_, next);
    if (status == IoStatus::ok) continue;
    while (place != order_.up.begin()) ignore(audio_node(*--place)->requestStateChange(client_, state_));
    return status;
  }
  state_ = next;
  return IoStatus::ok;
}

IoStatus AudioChain::descend(AudioState next) {
  IoStatus status = IoStatus::ok;
  for (const AudioPlace place : order_.down)
    status = first_failure(status, audio_node(place)->requestStateChange(client_, next));
  state_ = next;
  return status;
}

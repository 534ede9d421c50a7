#include "hub/audio/graph/node.h"

#include <utility>

#include "hub/audio/failure.h"
#include "hub/audio/service.h"
#include "hub/audio/trace.h"
#include "hub/framework/log.h"

using enum AudioDirection;

constinit const NodeProperties AudioNode::kProperties{
    .inherited = &AudioNodeBase::kProperties,
    .own =
        {
            readable_property<&AudioNode::state_>(100, set_state),
            readable_property<&AudioNode::requested_state>(101),
            readable_property<&AudioNode::neighbour_count<downstream>>(102),
            readable_property<&AudioNode::neighbour_count<upstream>>(103),
            {104, list_neighbours<downstream>, nullptr},
            {105, list_neighbours<upstream>, nullptr},
            variable_size_property<&AudioNode::output_format_>(106),
            variable_size_property<&AudioNode::input_format_>(107),
            writable_property<&AudioNode::passes_>(108),
            writable_property<&AudioNode::read_>(109),
            writable_property<&AudioNode::written_>(110),
            writable_property<&AudioNode::is_powered_manually_, &AudioNode::set_powered>(kPreWarmed),
            writable_property<&AudioNode::runs_manually_, &AudioNode::setRunning>(kIORunning),
            readable_property<&AudioNode::is_enabled_>(kEnable, set_enabled),
            {114, list_client_states, nullptr},
            writable_property<&AudioNode::dropped_>(115),
            readable_property<&AudioNode::state_overridden_flag>(116, set_state_override),
        },
};

template <AudioDirection direction>
u32 AudioNode::neighbour_count() const {
  u32 count = 0;
  for_each_neighbour(direction, [&](const AudioNode&) { ++count; });
  return count;
}
template <AudioDirection direction>
IoStatus AudioNode::list_neighbours(const AudioNodeBase& node, Writer& out) {
  const auto& self = static_cast<const AudioNode&>(node);
  const u64 room = out.remaining();
  self.for_each_neighbour(direction, [&](const AudioNode& other) { out.write(other.record->identifier); });
  return out.fits()
             ? IoStatus::ok
             : node_property::refuse_small_output(room, sizeof(u32) * self.neighbour_count<direction>());
}

IoStatus AudioNode::list_client_states(const AudioNodeBase& node, Writer& out) {
  constexpr u32 kCount = std::size(kAudioChains);
  if (out.remaining() <= sizeof(u32) * (kCount + 1))
    return log_node_failure(FailureKind::condition, "sizeof(uint32_t) * (count+1) < inoutDataSize",
                            IoStatus::no_space);
  out.write(kCount);
  for (u32 client = 0; client < kCount; ++client) {
    const AudioState requested = static_cast<const AudioNode&>(node).requested_states_[client];
    out.write(requested == AudioState::error ? u32{'na  '} : state_code(requested));
  }
  return IoStatus::ok;
}

IoStatus AudioNode::stop() {
  if (state_ != AudioState::idle || is_changing_) return log_node_failure(IoStatus::not_permitted);
  state_ = AudioState::init;
  return IoStatus::ok;
}

IoStatus AudioNode::registerClientManager(u32 client) {
  if (client >= kManualClientNumber) return IoStatus::not_found;
  requested_states_[client] = AudioState::idle;
  return IoStatus::ok;
}

void AudioNode::handleIOCompletion(IoStatus status) const {
  for (u32 client = 0; client < kManualClientNumber; ++client)
    if (requested_states_[client] == AudioState::running)
      audio_node_record(kAudioChains[client]).node()->handleEvent(status);
}

IoStatus AudioNode::checkIfReadyForStateChange(u32 client, AudioState requested) const {
  const AudioState before = requested_states_[client];
  const bool is_one_step =
      client == kManualClientNumber || next_state_towards(before, requested) == requested;
  const IoStatus status = requested < AudioState::idle                ? IoStatus::bad_argument
                          : before == AudioState::error               ? IoStatus::no_mapping
                          : state_ < AudioState::idle || !is_one_step ? IoStatus::not_permitted
                          : is_changing_ && requested > before        ? IoStatus::busy
                                                                      : IoStatus::ok;
  if (status != IoStatus::ok)
    HMX_log(kLogAudioError,
            "AudioNode<%s>::_checkIfReadyForStateChange('%s', '%s') failed 0x%x, cs '%s' client cs '%s'",
            FourCharacterText(record->identifier).text,
            FourCharacterText(
                client == kManualClientNumber ? 'hand' : audio_node_record(kAudioChains[client]).identifier)
                .text,
            FourCharacterText(state_code(requested)).text, static_cast<u32>(status),
            FourCharacterText(state_code(state_)).text, FourCharacterText(state_code(before)).text);
  return status;
}

IoStatus AudioNode::requestStateChange(u32 client, AudioState requested) {
  if (const IoStatus status = checkIfReadyForStateChange(client, requested); status != IoStatus::ok)
    return status;
  const AudioState before = std::exchange(requested_states_[client], requested);
  if (is_changing_) return IoStatus::ok;  // the state change in progress takes the new request into account
  const IoStatus status = update_state();
  if (status != IoStatus::ok && requested > before) {
    requested_states_[client] = before;
    ignore(update_state());
  }
  return status;
}

IoStatus AudioNode::update_state() {
  is_changing_ = true;
  const IoStatus status = reach_requested_state();
  is_changing_ = false;
  is_incomplete_ = status != IoStatus::ok;
  if (is_incomplete_) schedule_audio_node_retry();
  return status;
}

IoStatus AudioNode::log_failed_state_change(AudioState next, IoStatus status) const {
  HMX_log(kLogAudioError, "AudioNode::_stateTransistion('%s') <%s, state: %s> failed: 0x%x",
          FourCharacterText(state_code(next)).text, FourCharacterText(record->identifier).text,
          FourCharacterText(state_code(state_)).text, static_cast<u32>(status));
  trace(AudioEvent::state_change_failed, record->identifier, state_code(state_), state_code(next));
  return status;
}

IoStatus AudioNode::reach_requested_state() {
  while (state_ != highest_requested_state()) {
    const AudioState next = next_state_towards(state_, highest_requested_state());
    if (const IoStatus status = perform_state_change(state_, next); status != IoStatus::ok)
      return log_failed_state_change(next, status);
    state_ = next;
  }
  return IoStatus::ok;
}

IoStatus AudioNode::applyStateOverride(u32 overrider, AudioState state) {
  if (state < AudioState::idle) return log_node_failure(IoStatus::bad_argument);
  return change_override(overrider, state, "Node cannot apply state override when busy");
}
IoStatus AudioNode::releaseStateOverride(u32 overrider) {
  return change_override(overrider, AudioState::error, "Node cannot release state override when busy");
}
IoStatus AudioNode::change_override(u32 overrider, AudioState state, const char* text_if_busy) {
  if (!isAttached() || overrider != client() || state_ < AudioState::idle)
    return log_node_failure(IoStatus::bad_argument);
  if (is_changing_) {
    HMX_log(kLogAudioError, "%s", text_if_busy);
    return IoStatus::busy;
  }
  handleIOCompletion(IoStatus::aborted);
  const AudioState before = std::exchange(override_, state);
  const IoStatus status = update_state();
  if (status != IoStatus::ok) {
    override_ = before;
    ignore(update_state());
  }
  return status;
}

// Holds the node in the state given by its four-character code, or releases it if the value is 0.
IoStatus AudioNode::set_state_override(AudioNodeBase& node, Bytes data) {
  auto& self = static_cast<AudioNode&>(node);
  const u32 code = Reader(data).read<u32>();
  if (!code) return self.releaseStateOverride(self.client());
  return self.applyStateOverride(self.client(), find_audio_state(code).value_or(AudioState::error));
}

// A client that detaches releases the state in which it has held the node.
IoStatus AudioNode::detach(u32 client) {
  if (state_overridden_flag() && client == this->client())
    if (const IoStatus status = releaseStateOverride(client); status != IoStatus::ok) return status;
  return AudioNodeBase::detach(client);
}

IoStatus AudioNode::forceReset() {
  is_powered_manually_ = runs_manually_ = 0;
  if (is_changing_ || is_changing_state()) {
    HMX_log(kLogAudioError, "AudioNode() '%s' cannot reset from state '%s'\n",
            FourCharacterText(record->identifier).text, FourCharacterText(state_code(state_)).text);
    return IoStatus::not_permitted;
  }
  handleIOCompletion(IoStatus::aborted);
  override_ = AudioState::error;
  for (AudioState& requested : requested_states_) requested = std::min(requested, AudioState::idle);
  return update_state();
}

IoStatus AudioNode::set_state(AudioNodeBase& node, Bytes data) {
  return Reader(data).read<u32>() == state_code(AudioState::idle) ? static_cast<AudioNode&>(node).forceReset()
                                                                  : IoStatus::not_permitted;
}

#include "hub/audio/amplifier/channel_node.h"

#include <utility>

#include "hub/audio/trace.h"

using enum AmplifierChip::Event;
using enum AudioState;

namespace {
constinit u32 steps = 0;  // number of state changes so far of all three nodes, for the trace
}

IoStatus AmplifierChannelNode::set(AmplifierChip::Event event) const {
  constexpr const char* kTexts[] = {"mAmpHandle->setState(mAmpPrewarmEvent)",
                                    "mAmpHandle->setState(mAmpPrewarmDisableEvent)",
                                    "mAmpHandle->setState(mAmpEnableEvent)"};
  constexpr u32 kChannels = 3;
  return log_node_failure(FailureKind::call, kTexts[event / kChannels],
                          amplifier_chip.setState(static_cast<AmplifierChip::Event>(event + channel_)));
}

// Returns whether the chip's clock is ready, and traces which client needs it. Only called while a single client
// requests a state above idle, so this client is known.
IoStatus AmplifierChannelNode::check_clock() const {
  const IoStatus status = amplifier_chip.is_clock_ready() ? IoStatus::ok : IoStatus::not_ready;
  u32 asking = 0;
  for (u32 client = 0; client < std::size(kAudioChains); ++client)
    if (state_requested_by(client) > idle) asking = audio_node_record(kAudioChains[client]).identifier;
  trace(AudioEvent::amplifier_clock_requested, record->identifier, asking, state_code(pre_warm0),
        static_cast<u32>(status));
  return status;
}

IoStatus AmplifierChannelNode::perform_state_change(AudioState from, AudioState to) {
  if (from == idle) return check_clock();
  if (from == pre_warm1 && to == powered)
    return trace_step(record->identifier, steps, from, to, [this] { return set(kAmp1Ready); });
  return SwitchedNode::perform_state_change(from, to);
}
// Switches the channel on or off. If switching it off fails, the chip's driver repeats this later.
IoStatus AmplifierChannelNode::enable(bool on) {
  if (!on && !std::exchange(is_in_use_, false)) return IoStatus::ok;
  const IoStatus status =
      trace_step(record->identifier, steps, on ? pre_warm0 : pre_warm1, on ? pre_warm1 : pre_warm0,
                 [&] { return set(on ? kAmp1On : kAmp1Off); });
  is_in_use_ = on && status == IoStatus::ok;
  return status;
}

IoStatus AmplifierChannelNode::setAmpState(u16 state, u16 client) {
  if (!is_ready_) return IoStatus::not_ready;
  if (client < requested_states_.size()) requested_states_[client] = state;
  const u32 highest = getHighestAmpState();
  const IoStatus status = forceAmpState(highest);
  if (status == IoStatus::ok) amp_state_ = highest;
  return log_node_failure(FailureKind::call, "_setAmpStateInternal(highestAmpState)", status);
}

IoStatus AmplifierChannelNode::forceAmpState(u32 state) {
  constexpr u32 kPowered = 1, kMax = 3;
  if (!is_ready_) return IoStatus::not_ready;
  if (state > kMax) return log_node_failure(IoStatus::bad_argument);
  const bool on = state >= kPowered;
  if (std::exchange(has_power_, on) != on)
    if (const IoStatus status = set(on ? kAmp1On : kAmp1Off); status != IoStatus::ok) {
      has_power_ = false;
      return status;
    }
  return state > kPowered ? set(kAmp1Ready) : IoStatus::ok;
}

IoStatus AmplifierChannelNode::set_requested_state(AudioNodeBase& node, Bytes data) {
  struct StateRequest {
    u16 state, client;
  };
  if (data.size() != sizeof(StateRequest)) return IoStatus::bad_argument;
  const auto [state, client] = Reader(data).read<StateRequest>();
  return static_cast<AmplifierChannelNode&>(node).setAmpState(state, client);
}

IoStatus AmplifierChannelNode::get_state(const AudioNodeBase& base, Writer& out) {
  const auto& node = static_cast<const AmplifierChannelNode&>(base);
  const AudioState state = node.is_ready_ ? node.state() : AudioState::init;
  return out.write(state_code(state)) ? IoStatus::ok : IoStatus::bad_argument;
}

// Returns an unused property, which consists of zeros. The host gets the zeros only if its buffer is larger than
// needed; otherwise the result is empty, but not an error.
IoStatus AmplifierChannelNode::get_zeros_for_unused_property(const AudioNodeBase&, Writer& out) {
  constexpr u8 kZeros[28]{};
  if (out.remaining() > sizeof kZeros) out.write(kZeros);
  return IoStatus::ok;
}
IoStatus AmplifierChannelNode::get_dump(const AudioNodeBase& base, Writer& out) {
  if (out.remaining() <= AmplifierChip::kDumpSize) return IoStatus::ok;
  if (!static_cast<const AmplifierChannelNode&>(base).is_ready_)
    return log_node_failure(FailureKind::condition, "mDeviceIsReady", IoStatus::no_device);
  return log_node_failure(FailureKind::call,
                          "mAmpHandle->getAmpRegisterDump(ioPropertyData, ioPropertyDataSize)",
                          amplifier_chip.getAmpRegisterDump(out));
}

constinit const NodeProperties AmplifierChannelNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own =
        {
            {100, get_state, set_state},
            readable_property<&AmplifierChannelNode::device_ready_flag>(200),
            readable_property<&AmplifierChannelNode::getAmpState>(201, set_requested_state),
            {209, get_zeros_for_unused_property, nullptr},
            {210, get_dump, nullptr},
        },
};

namespace {
constinit AmplifierChannelNode first(0), second(1), both(2);
}
AUDIO_NODE(am1, first);
AUDIO_NODE(am2, second);
AUDIO_NODE(am12, both);

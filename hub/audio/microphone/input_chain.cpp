#include "hub/audio/microphone/input_chain.h"

#include "hub/audio/failure.h"
#include "hub/audio/protocol.h"
#include "hub/framework/log.h"

constinit const NodeProperties InputChain::kProperties{
    .inherited = &AudioChain::kProperties,
    .own =
        {
            readable_property<&InputChain::kind_>(300),
            readable_property<&InputChain::getChannelControl>(kChannelControlProperty, setChannelControl),
            readable_property<&InputChain::format_>(kStreamFormatProperty),
        },
};

// Selects the microphone channels to record. There is only one microphone, so any other selection is refused.
IoStatus InputChain::setChannelControl(AudioNodeBase& node, Bytes data) {
  constexpr u32 kMicrophones = 1;
  if (data.size() < sizeof(ChannelControl))
    return log_node_failure(FailureKind::condition, "!(sizeof(BEVChannelControl) > inPropertyDataSize)",
                            IoStatus::bad_argument);
  const auto control = Reader(data).read<ChannelControl>();
  if ((control.channels & control.channel_mask) != kMicrophones)
    return log_node_failure(IoStatus::bad_argument);
  static_cast<InputChain&>(node).channels_ = control;
  return IoStatus::ok;
}

void InputChain::log_failed_step(const AudioNodeRecord& node, AudioState next, IoStatus status) const {
  log_failed_call(node, "requestStateChange(getIdentifier(), inNewState, outPending)", status);
  HMX_log(kLogAudioError, "%s: (%s) %s -> %s Err %d", "_performStateChange",
          FourCharacterText(record->identifier).text, FourCharacterText(state_code(state())).text,
          FourCharacterText(state_code(next)).text, static_cast<int>(status));
}

namespace {
using enum AudioNodeId;

struct SimpleInputChain final : InputChain {
  using InputChain::InputChain;
};

constinit SimpleInputChain low_power({.up = {pdm0, in0, mbx0}, .down = {in0, pdm0, mbx0}}, 1);
constinit SimpleInputChain listening({.up = {pdm0, in0, mbx0, vt0}, .down = {in0, pdm0, mbx0, vt0}});
constinit SimpleInputChain provider({.up = {pdm0, in0, prov}, .down = {in0, pdm0, prov}});
constinit SimpleInputChain fast_clock({.up = {pdm0}, .down = {pdm0}});
}  // namespace

AUDIO_NODE(lpai, low_power);
AUDIO_NODE(lai, listening);
AUDIO_NODE(aprv, provider);
AUDIO_NODE(hpai, fast_clock);

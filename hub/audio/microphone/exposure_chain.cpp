// Chain 'dos0': records sound for the sound exposure service. Its properties contain the calibration of the first
// microphone only, while the properties of the node 'pdm0' are lists with a value for each microphone.
#include "hub/audio/failure.h"
#include "hub/audio/microphone/input_chain.h"
#include "hub/audio/microphone/listener.h"
#include "hub/audio/microphone/protocol.h"

namespace {
using enum AudioNodeId;

class ExposureChain final : public InputChain {
 public:
  using InputChain::InputChain;

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  // Returns the value of `property` for the first microphone, or 0 if the property contains no values.
  template <u32 property>
  static IoStatus get_value_of_first_microphone(const AudioNodeBase&, Writer& out) {
    PerMicrophoneValues values_{};
    Writer all({reinterpret_cast<u8*>(&values_), sizeof values_});
    const AudioNode* const microphone = audio_node(pdm0);
    const IoStatus status = microphone ? microphone->getProperty(property, all) : IoStatus::no_device;
    if (status != IoStatus::ok) return log_node_failure(status);
    const u32 first = values_.count ? values_.values[0] : 0;
    return out.write(first) ? IoStatus::ok
                            : node_property::refuse_small_output(out.remaining(), sizeof first);
  }
  static IoStatus refuse(AudioNodeBase&, Bytes) { return log_node_failure(IoStatus::not_writable); }

  static IoStatus set_settle_time(AudioNodeBase&, Bytes data) {
    if (data.size() != sizeof(u32)) return node_property::refuse_wrong_size(data.size(), sizeof(u32));
    const PerMicrophoneValues times{1, {Reader(data).read<u32>()}};
    AudioNode* const microphone = audio_node(pdm0);
    return log_node_failure(
        FailureKind::call,
        "pdm0.setProperty(VelkoBEVPDM2Properties::kPDM2MicSettleTimeMsArray, "
        "&micSettleTimes, sizeof(micSettleTimes))",
        microphone ? microphone->setProperty(kSettleTimes, bytes_of(times)) : IoStatus::no_device);
  }

  // A control message that is forwarded to the sound exposure service.
  struct ControlMessage {
    u32 type, size;
    std::array<std::byte, 8> payload;
  };
  IoStatus forward_control_message(const ControlMessage& message) {
    const auto* const node = static_cast<const ListenerNode*>(audio_node(sen0));
    if (!node || !node->listener) return log_node_failure(IoStatus::no_device);
    if (message.size > message.payload.size()) return log_node_failure(IoStatus::bad_argument);
    const IoStatus status =
        node->listener->control(message.type, std::span(message.payload).first(message.size));
    if (status == IoStatus::ok) message_ = message;
    return status;
  }

  ControlMessage message_{};
};
constinit const NodeProperties ExposureChain::kProperties{
    .inherited = &InputChain::kProperties,
    .own =
        {
            {kExposureMicrophoneTurnOnTime, get_value_of_first_microphone<kTurnOnTimes>, refuse},
            {kExposureMicrophoneSettleTime, get_value_of_first_microphone<kSettleTimes>, set_settle_time},
            {kExposureMicrophoneSensitivity, get_value_of_first_microphone<kSensitivities>, refuse},
            {kExposureMicrophoneCalibration, get_value_of_first_microphone<kCalibrations>, refuse},
            writable_property<&ExposureChain::message_, &ExposureChain::forward_control_message>(
                kListenerControlMessage),
        },
};

constinit ExposureChain exposure({.up = {pdm0, in0, sen0}, .down = {in0, pdm0, sen0}});
}  // namespace

AUDIO_NODE(dos0, exposure);

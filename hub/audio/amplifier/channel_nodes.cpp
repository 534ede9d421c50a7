// 'am1 ', 'am2 ', 'am12': the amplifier's channels, the first, the second and both. They get power with the second step up,
// and are waited for with the third.
#include "hub/audio/amplifier/chip.h"
#include "hub/audio/failure.h"
#include "hub/audio/trace.h"

namespace {
class AmplifierChannelNode final : public AudioNode {
 public:
  using enum AmplifierChip::Event;
  constexpr explicit AmplifierChannelNode(u32 channel) : channel_(channel) {}

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  IoStatus performStateChange(AudioState from, AudioState to) override {
    using enum AudioState;
    if (from == idle && !amplifier_chip.isClockReady()) {
      trace(AudioEvent::amplifier_has_no_clock, record->identifier);
      return IoStatus::not_ready;
    }
    if (from == pre_warm0 && to == pre_warm1) return set(kAmp1On);
    if (from == pre_warm1 && to == powered) return set(kAmp1Ready);
    if (from == pre_warm1 && to == pre_warm0) return set(kAmp1Off);
    return IoStatus::ok;
  }
  IoStatus set(AmplifierChip::Event event) const {
    return amplifier_chip.setState(static_cast<AmplifierChip::Event>(event + channel_));
  }

  // Two clients may also ask without the graph: for off, powered or ready. The highest wish counts.
  struct Wish {
    u16 state, client;
  };
  static IoStatus set_wish(AudioNodeBase& node, Bytes data) {
    if (data.size() != sizeof(Wish)) return IoStatus::bad_argument;
    return static_cast<AmplifierChannelNode&>(node).setAmpState(Reader(data).read<Wish>());
  }
  IoStatus setAmpState(const Wish& wish) {
    if (!amplifier_chip.isDeviceReady()) return IoStatus::not_ready;
    if (wish.client < clients_.size()) clients_[wish.client] = wish.state;
    return forceAmpState(getHighestAmpState());
  }
  IoStatus forceAmpState(u32 state) {
    constexpr u32 kOff = 0, kPowered = 1, kReady = 3;
    if (state > kReady) return node_failure(IoStatus::bad_argument);
    const bool was_on = amp_state_ != kOff, is_on = state != kOff;
    if (was_on != is_on)
      if (const IoStatus status = set(is_on ? kAmp1On : kAmp1Off); status != IoStatus::ok) return status;
    amp_state_ = std::min(state, kPowered);
    if (state > kPowered)
      if (const IoStatus status = set(kAmp1Ready); status != IoStatus::ok) return status;
    amp_state_ = state;
    return IoStatus::ok;
  }
  u32 getHighestAmpState() const { return std::ranges::max(clients_); }

  u32 is_device_ready() const { return amplifier_chip.isDeviceReady(); }
  static IoStatus get_state(const AudioNodeBase& node, Writer& out) {
    const u32 state = amplifier_chip.isDeviceReady()
                          ? code_of(static_cast<const AmplifierChannelNode&>(node).state())
                          : code_of(AudioState::init);
    return out.write(state) ? IoStatus::ok : IoStatus::bad_argument;
  }
  static IoStatus get_dump(const AudioNodeBase&, Writer& out) {
    return out.left() > AmplifierChip::kDumpSize ? amplifier_chip.getAmpRegisterDump(out) : IoStatus::ok;
  }

  const u32 channel_;
  std::array<u16, 2> clients_{};
  u32 amp_state_ = 0;
  const std::array<u8, 28> unused_{};
};

constinit const NodeProperties AmplifierChannelNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own =
        {
            {100, get_state, nullptr},
            readable<&AmplifierChannelNode::is_device_ready>(200),
            readable<&AmplifierChannelNode::getHighestAmpState>(201, set_wish),
            readable<&AmplifierChannelNode::unused_>(209),
            {210, get_dump, nullptr},
        },
};

constinit AmplifierChannelNode first(0), second(1), both(2);
}  // namespace

AUDIO_NODE(am1, first);
AUDIO_NODE(am2, second);
AUDIO_NODE(am12, both);

// The roads of the microphone. On the way up it runs before those who take its samples; on the way down the pump stops
// first.
#include "hub/audio/graph/chain.h"
#include "hub/audio/microphone/listener.h"
#include "hub/audio/microphone/settings.h"
#include "hub/audio/service.h"
#include "hub/framework/log.h"

namespace {
using enum AudioPlace;

class InputChain : public AudioChain {
 public:
  constexpr explicit InputChain(const ChainOrder& order, u32 kind = 0) : AudioChain(order), kind_(kind) {}

 protected:
  ~InputChain() = default;
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

 private:
  struct ChannelControl {
    u32 channels, of_these, unused, kept;  // masks
  };
  // There is one microphone. Whoever keeps none of its channels would have frames without samples.
  IoStatus setChannelControl(const ChannelControl& control) {
    constexpr u32 kMicrophones = 1;
    if ((control.channels & control.of_these) != kMicrophones) return IoStatus::bad_argument;
    return channels_ = control, IoStatus::ok;
  }

  const u32 kind_;
  ChannelControl channels_{1, 1, 0, 1};
  const AudioFormat format_{};
};
constinit const NodeProperties InputChain::kProperties{
    .inherited = &AudioChain::kProperties,
    .own =
        {
            readable<&InputChain::kind_>(300),
            writable<&InputChain::channels_, &InputChain::setChannelControl>(kChannelControl),
            readable<&InputChain::format_>(302),
        },
};

struct PlainChain final : InputChain {
  using InputChain::InputChain;
};

// What the level of a sound is computed from, as numbers of the first microphone.
class ExposureChain final : public InputChain {
 public:
  using InputChain::InputChain;

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  static constexpr u32 kSettleTimes = 207;
  template <u32 property>
  u32 first_figure() const {
    std::array<u8, sizeof(MicrophoneFigures)> bytes{};
    Writer out(bytes);
    AudioNode* const microphone = audio_node(pdm0);
    if (!microphone || microphone->getProperty(property, out) != IoStatus::ok) return 0;
    const auto figures = std::bit_cast<MicrophoneFigures>(bytes);
    return figures.count ? figures.values[0] : 0;
  }
  static IoStatus set_settle_time(AudioNodeBase&, Bytes data) {
    AudioNode* const microphone = audio_node(pdm0);
    if (data.size() != sizeof(u32)) return IoStatus::bad_argument;
    if (!microphone) return IoStatus::no_device;
    const MicrophoneFigures times{1, {Reader(data).read<u32>()}};
    return microphone->setProperty(kSettleTimes, bytes_of(times));
  }
  // For whoever measures
  struct ControlMessage {
    u32 type, size;
    std::array<std::byte, 8> payload;
  };
  IoStatus pass_on(const ControlMessage& message) {
    const auto* const node = static_cast<const ListenerNode*>(audio_node(sen0));
    if (!node || !node->listener) return IoStatus::no_device;
    if (message.size > message.payload.size()) return IoStatus::bad_argument;
    const IoStatus status =
        node->listener->control(message.type, std::span(message.payload).first(message.size));
    if (status == IoStatus::ok) message_ = message;
    return status;
  }
  static IoStatus refuse(AudioNodeBase&, Bytes) { return IoStatus::not_writable; }

  ControlMessage message_{};
};
constinit const NodeProperties ExposureChain::kProperties{
    .inherited = &InputChain::kProperties,
    .own =
        {
            readable<&ExposureChain::first_figure<206>>(400, refuse),
            readable<&ExposureChain::first_figure<207>>(401, set_settle_time),
            readable<&ExposureChain::first_figure<208>>(402, refuse),
            readable<&ExposureChain::first_figure<209>>(403, refuse),
            writable<&ExposureChain::message_, &ExposureChain::pass_on>(404),
        },
};

// Listens for a while whenever the wrist is raised.
class GestureChain final : public InputChain {
 public:
  using InputChain::InputChain;

  IoStatus init(RunLoop& run_loop) override {
    off_.init<&GestureChain::stop>(this);
    run_loop.addEventSource(off_);
    return InputChain::init(run_loop);
  }

  void wakeHint() override {
    constexpr u64 kLongEnough = 4'000'000;
    off_.stop();
    if (!is_on_) return;
    off_.after(kLongEnough);
    request(AudioState::running);
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  IoStatus set_on(const u32& on) {
    if (on == 1)
      if (const IoStatus status = registerForWakeHint(); status != IoStatus::ok) return status;
    return is_on_ = on, IoStatus::ok;
  }
  void stop() { request(AudioState::idle); }
  void request(AudioState state) {
    const IoStatus status = requestState(state);
    if (status == IoStatus::ok)
      HMX_log(kLogDebug, "wakeHint <lgai> pwr state = <%s> ", FourCharacters(code_of(state)).text);
    else
      HMX_log(kLogError, "%s::%s kCurrentPowerRequest faied: w/ status = %d", "RaiseToSpk", "gestureOffTimer",
              static_cast<int>(status));
  }

  u32 is_on_ = 0;
  TimerRunLoopEventSource off_{};
};
constinit const NodeProperties GestureChain::kProperties{
    .inherited = &InputChain::kProperties,
    .own =
        {
            writable<&GestureChain::is_on_, &GestureChain::set_on>(400),
        },
};

constinit PlainChain low_power({.up = {pdm0, in0, mbx0}, .down = {in0, pdm0, mbx0}}, 1);
constinit ExposureChain exposure({.up = {pdm0, in0, sen0}, .down = {in0, pdm0, sen0}});
constinit PlainChain listening({.up = {pdm0, in0, mbx0, vt0}, .down = {in0, pdm0, mbx0, vt0}});
constinit GestureChain gesture({.up = {pdm0, in0, mbx0}, .down = {in0, pdm0, mbx0}});
constinit PlainChain provider({.up = {pdm0, in0, prov}, .down = {in0, pdm0, prov}});
constinit PlainChain better_clock({.up = {pdm0}, .down = {pdm0}});
}  // namespace

AUDIO_NODE(lpai, low_power);
AUDIO_NODE(dos0, exposure);
AUDIO_NODE(lai, listening);
AUDIO_NODE(lgai, gesture);
AUDIO_NODE(aprv, provider);
AUDIO_NODE(hpai, better_clock);

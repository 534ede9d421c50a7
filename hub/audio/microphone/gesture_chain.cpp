// Chain 'lgai': records for a while after each wrist raise, so that the first words are not lost.
#include "hub/audio/failure.h"
#include "hub/audio/microphone/input_chain.h"
#include "hub/audio/service.h"
#include "hub/audio/trace.h"
#include "hub/framework/log.h"

namespace {
using enum AudioNodeId;

class WristRaiseChain final : public InputChain {
 public:
  using InputChain::InputChain;

  IoStatus init(RunLoop& run_loop) override {
    off_.init<&WristRaiseChain::stop>(this);
    run_loop.addEventSource(off_);
    return InputChain::init(run_loop);
  }

  void wakeHint() override {
    constexpr u64 kLongEnough = 4'000'000;
    if (!is_on_) return;  // disabled; if a recording is still running, its timer ends it
    trace(AudioEvent::wrist_raised, record->identifier);
    off_.stop();
    off_.signal_after(kLongEnough);
    ignore(log_node_failure(FailureKind::call,
                            "setProperty(ClientManagerProperties::kCurrentPowerRequest, &req, sizeof(req))",
                            request(AudioState::running)));
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  IoStatus set_on(const u32& on) {
    if (on == 1)
      if (const IoStatus status = log_node_failure(FailureKind::call, "getProvider()->registerForWakeHint()",
                                                   registerForWakeHint());
          status != IoStatus::ok)
        return status;
    is_on_ = on;
    return IoStatus::ok;
  }

  void stop() {
    constexpr u64 kPause = 10'000;
    const IoStatus status = request(AudioState::idle);
    if (status == IoStatus::busy) off_.signal_after(kPause);  // another request is just changing the chain
    if (status != IoStatus::ok)
      HMX_log(kLogAudioError, "%s::%s kCurrentPowerRequest faied: w/ status = %d", "RaiseToSpk",
              "gestureOffTimer", static_cast<int>(status));
    trace(AudioEvent::wrist_raise_handled, record->identifier, static_cast<u32>(status));
  }

  IoStatus request(AudioState state) {
    const ClientPowerRequest request{
        .chain = record->identifier, .sequence = ++sequence_, .state = state_code(state), .parameter = 3};
    const IoStatus status = request_power(request);
    if (status == IoStatus::ok)
      HMX_log(kLogDebug, "wakeHint <%s> pwr state = <%s> ", FourCharacterText(request.chain).text,
              FourCharacterText(request.state).text);
    return status;
  }

  u32 is_on_ = 0, sequence_ = 0;
  TimerRunLoopEventSource off_{};
};
constinit const NodeProperties WristRaiseChain::kProperties{
    .inherited = &InputChain::kProperties,
    .own = {writable_property<&WristRaiseChain::is_on_, &WristRaiseChain::set_on>(400)},
};

constinit WristRaiseChain gesture({.up = {pdm0, in0, mbx0}, .down = {in0, pdm0, mbx0}});
}  // namespace

AUDIO_NODE(lgai, gesture);

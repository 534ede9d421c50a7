// Node 'pdm0': the microphone. Its clock starts when a client requests the state `pre_warm1`, so that the microphone
// has settled when its samples are needed. The chain 'hpai' reads no samples: it only requests another clock setting
// (`fast_clock_`), which applies to all clients while this chain is powered.
#include <utility>

#include "common/durations.h"
#include "hub/audio/drivers/gpio.h"
#include "hub/audio/drivers/shim_channel.h"
#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"
#include "hub/audio/microphone/hardware.h"
#include "hub/framework/log.h"

namespace {
class MicrophoneNode final : public AudioNode {
 public:
  IoStatus init(RunLoop&) override {
    const IoStatus status = first_failure(audio_gpio.init(), microphone_shim_channel.init());
    const IoStatus mapped = map_audio_register_windows();
    if (mapped == IoStatus::ok) switch_off_unused_clock_blocks();
    return first_failure(status, mapped);
  }

  // While the host is awake, the microphone's clock comes from a crystal. When the host falls asleep, this crystal
  // stops without waiting for this node, so the node has to switch to another clock. If that fails, the microphone has
  // no clock, and the attempt is repeated immediately.
  void host_power_changed(bool is_awake) override {
    HMX_log(kLogDebug, "PDMDev<pdm0> %s notification. Prev AP state %d", is_awake ? "wake" : "sleep",
            is_host_awake_);
    is_host_awake_ = is_awake;
    const char* const call =
        is_awake ? "mClkPolicy.setApPowerState(true)" : "mClkPolicy.setApPowerState(false)";
    const IoStatus status = log_node_failure(FailureKind::call, call, update_hardware());
    if (status != IoStatus::ok) ignore(update_state());
    report("notificationCallback", status);
  }

  u32 inputFramesAvailable(bool& has_ended) override {
    has_ended = false;
    if (!hardware_.provides_samples()) return 0;  // the FIFO may be without power
    discard_unsettled_samples();
    return unsettled_ ? 0 : microphone_shim_channel.getBytesAvailable() / output_format().frame_size();
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  static constexpr u32 kClockClientNumber = client_number_of_chain(AudioNodeId::hpai);

  IoStatus read_samples(std::span<std::byte> buffer, u32& size) override {
    if (const IoStatus status = log_node_failure(FailureKind::call, "mRxShim.readData(inBuf, &inBytes)",
                                                 microphone_shim_channel.readData(buffer, size));
        status != IoStatus::ok)
      return status;
    if (size == buffer.size()) return IoStatus::ok;
    HMX_log(kLogAudioError, "%s::%s failed to read enough bytes from shim. Wanted: %d got %d\n",
            "PDMAudioNodeBase", "_readInputFrames", static_cast<int>(buffer.size()), static_cast<int>(size));
    return IoStatus::overrun;
  }

  AudioState state_requested_by_listeners() const {
    AudioState requested = AudioState::idle;
    for (u32 client = 0; client <= kManualClientNumber; ++client)
      if (client != kClockClientNumber) requested = std::max(requested, state_requested_by(client));
    return requested;
  }
  bool is_fast_clock_requested() const {
    return uses_fast_clock_ && fast_clock_.source != 'off ' && fast_clock_.frequency;
  }
  ClockSettings required_clock() const {
    if (is_fast_clock_requested()) return fast_clock_;
    const bool is_off = usual_clock_.source == 'off ' || !usual_clock_.frequency;
    if (state_requested_by_listeners() < AudioState::pre_warm1 || is_off) return {};
    return {is_host_awake_ ? u32{'xi0 '} : usual_clock_.source, usual_clock_.frequency};
  }

  // The node reaches a higher state only if its hardware does. It goes down even if a part of the hardware stays on.
  IoStatus reach_requested_state() override {
    const IoStatus status = update_hardware();
    if (status != IoStatus::ok && highest_requested_state() > state()) return status;
    return first_failure(status, AudioNode::reach_requested_state());
  }

  // Switches clock and samples as the clients need them. If the clock's frequency changes, the recording is interrupted
  // and then continued.
  IoStatus update_hardware() {
    // Changed settings of a clock take effect when this clock is started the next time.
    const bool uses_fast_clock = state_requested_by(kClockClientNumber) >= AudioState::powered;
    if (!std::exchange(uses_fast_clock_, uses_fast_clock)) fast_clock_ = fast_clock_settings_;
    if (!hardware_.clock_settings().frequency || is_fast_clock_requested()) usual_clock_ = settings_.clock;
    const bool wants_samples = state_requested_by_listeners() == AudioState::running;
    const ClockSettings before = hardware_.clock_settings(), clock = required_clock();
    const bool interrupts = before.frequency && clock.frequency && before.frequency != clock.frequency;
    if (interrupts) HMX_log(kLogDebug, "PDMDev<pdm0> Disable LP Path");
    IoStatus status = IoStatus::ok;
    if (hardware_.provides_samples() && (!wants_samples || clock.frequency != before.frequency))
      status = hardware_.stop_samples();
    if (clock != before)
      HMX_log(kLogDebug, "PDMDev<pdm0> %s->%s, %u->%u AP state %d", FourCharacterText(before.source).text,
              FourCharacterText(clock.source).text, u32{before.frequency}, u32{clock.frequency},
              is_host_awake_);
    status = first_failure(status,
                           log_node_failure(FailureKind::call, "mPdmClk->_doCfgClk(inCfg.mSrc, inCfg.mFreq)",
                                            hardware_.change_clock(clock), "settle_hardware"));
    if (interrupts) HMX_log(kLogDebug, "PDMDev<pdm0> Re-Enable LP Path");
    if (!wants_samples || hardware_.provides_samples() || hardware_.clock_settings() != clock) return status;
    return first_failure(status, start_samples());
  }

  IoStatus start_samples() {
    const DecimatorFilter& filter = is_fast_clock_requested() ? fast_clock_filter_ : settings_.filter;
    const IoStatus status = hardware_.start_samples(settings_, filter, output_format().rate);
    if (status == IoStatus::ok) unsettled_ = bytes_until_settled();
    return status;
  }

  u32 bytes_until_settled() const {
    u64 longest = 0;
    const PerMicrophoneValues& times = settings_.turn_on_times;
    for (u32 i = 0; i < std::min<u64>(times.count, times.values.size()); ++i)
      longest = std::max(longest, times.values[i] * kMillisecond);
    const u64 elapsed = HMX_get_time() - hardware_.clock_start_time();
    if (longest <= elapsed) return 0;
    const u64 frames = (longest - elapsed) * output_format().rate / kSecond;
    return static_cast<u32>(frames) * output_format().frame_size();
  }
  void discard_unsettled_samples() {
    while (unsettled_) {
      std::array<std::byte, 256> dropped;
      u32 size = 0;
      ignore(microphone_shim_channel.readData(
          std::span(dropped).first(std::min<u64>(unsettled_, dropped.size())), size));
      if (!size) return;
      unsettled_ -= size;
    }
  }

  // Applies the host's settings. The frequency of a running clock cannot be changed until the clock has stopped.
  IoStatus apply_settings() {
    const ClockSettings& clock = settings_.clock;
    HMX_log(kLogDebug, "PDMDev<pdm0> LPClkCfg=Src:%s,Freq:%d", FourCharacterText(clock.source).text,
            static_cast<int>(clock.frequency));
    const u32 frequency = hardware_.clock_settings().frequency;
    if (frequency && !is_fast_clock_requested() && (clock.source == 'off ' || clock.frequency != frequency))
      return log_node_failure(FailureKind::condition,
                              "!((mEnableCount > 0) && (cfg.mFreq != mCurrentClkCfg.mFreq))",
                              IoStatus::unsupported);
    usual_clock_ = clock;
    return update_hardware();
  }
  IoStatus log_fast_clock() {
    HMX_log(kLogDebug, "PDMDev<pdm0> HPClkCfg=Src:%s,Freq:%d",
            FourCharacterText(fast_clock_settings_.source).text,
            static_cast<int>(fast_clock_settings_.frequency));
    return IoStatus::ok;
  }

  template <PerMicrophoneValues MicrophoneSettings::*values_>
  static constexpr NodeProperty per_microphone_property(u32 id) {
    return {id,
            [](const AudioNodeBase& node, Writer& out) {
              const auto& settings = static_cast<const MicrophoneNode&>(node).settings_;
              return out.write(settings.*values_)
                         ? IoStatus::ok
                         : node_property::refuse_small_output(out.remaining(), sizeof(PerMicrophoneValues));
            },
            [](AudioNodeBase& node, Bytes data) {
              auto& own = static_cast<MicrophoneNode&>(node).settings_.*values_;
              if (data.size() > sizeof own) return node_property::refuse_wrong_size(data.size(), sizeof own);
              std::memcpy(&own, data.data(), data.size());
              return IoStatus::ok;
            }};
  }
  u32 interface() const { return 'I2Sm'; }
  u32 unused_property_value() const { return 1; }

  MicrophoneHardware hardware_;
  MicrophoneSettings settings_ = default_microphone_settings();
  DecimatorFilter fast_clock_filter_ = default_fast_clock_filter();
  ClockSettings fast_clock_settings_;
  ClockSettings usual_clock_, fast_clock_;  // the settings in use
  u32 unsettled_ = 0;  // remaining bytes that are discarded, because the microphone has not settled yet
  bool uses_fast_clock_ = false;  // the chain 'hpai' is powered
  bool is_host_awake_ = true;
};

constinit const NodeProperties MicrophoneNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own =
        {
            partially_writable_property<&MicrophoneNode::settings_, &MicrophoneNode::apply_settings>(
                kMicrophoneSettings),
            partially_writable_property<&MicrophoneNode::fast_clock_settings_,
                                        &MicrophoneNode::log_fast_clock>(kFastClock),
            readable_property<&MicrophoneNode::interface>(203),
            readable_property<&MicrophoneNode::unused_property_value>(205),
            per_microphone_property<&MicrophoneSettings::turn_on_times>(kTurnOnTimes),
            per_microphone_property<&MicrophoneSettings::settle_times>(kSettleTimes),
            per_microphone_property<&MicrophoneSettings::sensitivities>(kSensitivities),
            per_microphone_property<&MicrophoneSettings::calibrations>(kCalibrations),
            partially_writable_property<&MicrophoneNode::fast_clock_filter_>(kDecimatorFilterForFastClock),
        },
};

constinit MicrophoneNode microphone;
}  // namespace

AUDIO_NODE(pdm0, microphone);

// 'pdm0': the microphone. Its clock runs from a client's second step up, so that it has settled when its samples are
// wanted. One client, 'hpai', only wants a better clock, which then serves all.
#include "hub/audio/graph/node.h"
#include "hub/audio/microphone/settings.h"
#include "hub/framework/devices.h"
#include "hub/framework/log.h"
#include "hub/framework/power/power_state_manager.h"
#include "kernel/devices/peripherals/dev_shim.h"

namespace {
class MicrophoneNode final : public AudioNode {
 public:
  IoStatus init(RunLoop&) override { return map_audio_windows(); }

  // The crystal runs only while the host is awake.
  void hostPowerChanged(bool is_awake) override {
    HMX_log(kLogDebug, "PDMDev<pdm0> %s notification. Prev AP state %d", is_awake ? "wake" : "sleep",
            is_host_awake_);
    is_host_awake_ = is_awake;
    ignore(settle());
  }

  u32 inputFramesAvailable(bool& has_ended) override {
    has_ended = false;
    drop_unsettled();
    return microphone_channel.available() / output_format().frame_size();
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  IoStatus read_samples(std::span<std::byte> buffer, u32& size) override {
    size = microphone_channel.read({reinterpret_cast<u8*>(buffer.data()), buffer.size()});
    if (size == buffer.size()) return IoStatus::ok;
    HMX_log(kLogError, "%s::%s failed to read enough bytes from shim. Wanted: %u got %u\n",
            "PDMAudioNodeBase", "_readInputFrames", static_cast<u32>(buffer.size()), size);
    return IoStatus::overrun;
  }

  static constexpr u32 kBetterClock = client_number(AudioPlace::hpai);

  AudioState wish_of_listeners() const {
    AudioState wish = AudioState::idle;
    for (u32 client = 0; client <= kHand; ++client)
      if (client != kBetterClock) wish = std::max(wish, wish_of(client));
    return wish;
  }
  ClockSettings wanted_clock() const {
    if (wish_of(kBetterClock) >= AudioState::powered) return better_clock_;
    if (wish_of_listeners() < AudioState::pre_warm1) return {};
    return {is_host_awake_ && settings_.clock.source != 'off ' ? u32{'xi0 '} : settings_.clock.source,
            settings_.clock.frequency};
  }

  // What a clock of another frequency interrupts goes on with it.
  IoStatus settle() override {
    const bool wants_data = wish_of_listeners() == AudioState::running;
    const ClockSettings clock = wanted_clock();
    if (has_data_ && (!wants_data || clock.frequency != clock_.frequency))
      if (const IoStatus status = enable_data(false); status != IoStatus::ok) return status;
    const bool interrupts = clock_.frequency && clock.frequency && clock.frequency != clock_.frequency;
    if (interrupts) HMX_log(kLogDebug, "PDMDev<pdm0> Disable LP Path");
    if (clock != clock_)
      if (const IoStatus status = change_clock(clock); status != IoStatus::ok) return status;
    if (interrupts) HMX_log(kLogDebug, "PDMDev<pdm0> Re-Enable LP Path");
    if (wants_data && !has_data_)
      if (const IoStatus status = enable_data(true); status != IoStatus::ok) return status;
    return AudioNode::settle();
  }

  IoStatus change_clock(const ClockSettings& wanted) {
    HMX_log(kLogDebug, "PDMDev<pdm0> %s->%s, %u->%u AP state %d", FourCharacters(clock_.source).text,
            FourCharacters(wanted.source).text, u32{clock_.frequency}, u32{wanted.frequency}, is_host_awake_);
    const bool was_on = clock_.frequency, is_on = wanted.frequency;
    if (is_on) {
      if (wanted.source == 'off ') return IoStatus::not_ready;
      const Block source = wanted.source == 'xi0 ' ? Block::xi0 : Block::plla;
      if (const IoStatus status = pdm_stream::configClk(source, wanted.frequency); status != IoStatus::ok)
        return status;
    }
    if (was_on != is_on) {
      if (is_on) ignore(dma_power.setClientActive(PowerStateManager::audio, true));
      const IoStatus status = pdm_stream::enableClk(is_on);
      if (is_on != (status == IoStatus::ok))
        ignore(dma_power.setClientActive(PowerStateManager::audio, false));
      if (status != IoStatus::ok) return status;
      clock_started_ = HMX_get_time();
    }
    clock_ = wanted;
    return IoStatus::ok;
  }

  // The FIFO is there before the first sample and until the last.
  IoStatus enable_data(bool on) {
    if (!on) {
      const IoStatus status = pdm_stream::enableData(false);
      if (status == IoStatus::ok) microphone_channel.disable();
      has_data_ = status != IoStatus::ok;
      return status;
    }
    if (clock_.frequency / settings_.filter.ratio() != output_format().rate) return IoStatus::not_permitted;
    if (const IoStatus status = pdm_stream::configData(settings_.filter); status != IoStatus::ok)
      return status;
    if (!has_channel_ && microphone_channel.start() != KSQ_ST_OK) return IoStatus::device_error;
    has_channel_ = true;
    microphone_channel.reset();
    microphone_channel.enable(nullptr, nullptr);
    const IoStatus status = pdm_stream::enableData(true);
    has_data_ = status == IoStatus::ok;
    if (!has_data_) {
      ignore(pdm_stream::enableData(false));
      microphone_channel.disable();
      return status;
    }
    unsettled_ = bytes_until_settled();
    return IoStatus::ok;
  }

  u32 bytes_until_settled() const {
    constexpr u64 kMilli = 1000, kSecond = 1'000'000;
    u64 longest = 0;
    const MicrophoneFigures& times = settings_.turn_on_times;
    for (u32 i = 0; i < std::min<u64>(times.count, times.values.size()); ++i)
      longest = std::max(longest, times.values[i] * kMilli);
    const u64 elapsed = HMX_get_time() - clock_started_;
    return longest > elapsed ? static_cast<u32>((longest - elapsed) * output_format().rate / kSecond) *
                                   output_format().frame_size()
                             : 0;
  }
  void drop_unsettled() {
    while (unsettled_) {
      std::array<u8, 256> dropped;
      const u32 size =
          microphone_channel.read(std::span(dropped).first(std::min<u64>(unsettled_, dropped.size())));
      if (!size) return;
      unsettled_ -= size;
    }
  }

  // What is running keeps its frequency until it has stopped.
  IoStatus setSettings(const MicrophoneSettings& settings) {
    const bool changes = clock_.frequency && settings.clock.frequency != settings_.clock.frequency;
    if (changes) return IoStatus::unsupported;
    settings_ = settings;
    HMX_log(kLogDebug, "PDMDev<pdm0> LPClkCfg=Src:%s,Freq:%d", FourCharacters(settings_.clock.source).text,
            u32{settings_.clock.frequency});
    return settle();
  }
  IoStatus setBetterClock(const ClockSettings& clock) {
    better_clock_ = clock;
    HMX_log(kLogDebug, "PDMDev<pdm0> HPClkCfg=Src:%s,Freq:%d", FourCharacters(clock.source).text,
            u32{clock.frequency});
    return IoStatus::ok;
  }

  const MicrophoneFigures& turn_on_times() const { return settings_.turn_on_times; }
  const MicrophoneFigures& sensitivities() const { return settings_.sensitivities; }
  const MicrophoneFigures& calibrations() const { return settings_.calibrations; }
  const MicrophoneFigures& settle_times() const { return settings_.settle_times; }
  static IoStatus set_settle_times(AudioNodeBase& node, Bytes data) {
    MicrophoneFigures& times = static_cast<MicrophoneNode&>(node).settings_.settle_times;
    if (data.size() != sizeof times) return IoStatus::bad_argument;
    return times = Reader(data).read<MicrophoneFigures>(), IoStatus::ok;
  }
  u32 interface() const { return 'I2Sm'; }
  u32 one() const { return 1; }

  MicrophoneSettings settings_ = default_microphone_settings();
  ClockSettings better_clock_, clock_;  // the one that is on
  u64 clock_started_ = 0;
  u32 unsettled_ = 0;  // bytes
  bool is_host_awake_ = true, has_data_ = false, has_channel_ = false;
};

constinit const NodeProperties MicrophoneNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own =
        {
            writable<&MicrophoneNode::settings_, &MicrophoneNode::setSettings>(200),
            writable<&MicrophoneNode::better_clock_, &MicrophoneNode::setBetterClock>(201),
            readable<&MicrophoneNode::interface>(203),
            readable<&MicrophoneNode::one>(205),
            readable<&MicrophoneNode::turn_on_times>(206),
            readable<&MicrophoneNode::settle_times>(207, MicrophoneNode::set_settle_times),
            readable<&MicrophoneNode::sensitivities>(208),
            readable<&MicrophoneNode::calibrations>(209),
        },
};

constinit MicrophoneNode microphone;
}  // namespace

AUDIO_NODE(pdm0, microphone);

// 'shim': what is played waits in a FIFO of the DMA shim, which the audio processor empties 48,000 times a second. When the last
// frame has left it, the chains are told.
#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/krov/data_paths.h"
#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"
#include "hub/audio/playback/named_switch.h"
#include "hub/audio/trace.h"
#include "hub/framework/devices.h"
#include "hub/framework/power/power_state_manager.h"

namespace {
class OutputNode final : public AudioNode {
 public:
  IoStatus init(RunLoop& run_loop) override {
    set_format({.rate = kRate, .channels = 2});
    look_.init<&OutputNode::look_for_end>(this);
    run_loop.addEventSource(look_);
    return IoStatus::ok;
  }

  u32 outputFramesAvailable() override { return haptic_channel.available() / kFrame; }

 private:
  static constexpr u32 kRate = 48'000, kFrame = 4;
  static constexpr AudioState kShimState = AudioState::pre_warm1;  // from which on it has power
  static constexpr u64 kSecond = 1'000'000, kPause = 200;          // microseconds
  static constexpr u32 kMostLooks = 30;

  static u64 waiting_frames() { return (haptic_channel.fifo_size - haptic_channel.available()) / kFrame; }

  IoStatus write_samples(const AudioFrames& frames) override {
    const auto* const bytes = reinterpret_cast<const u8*>(frames.samples.data());
    const char* const wrong = frames.samples.size() > haptic_channel.available()
                                  ? "!(bytesAvailable < inByteCount)"
                              : haptic_channel.write({bytes, frames.samples.size()}) != frames.samples.size()
                                  ? "!(bytesWritten != inByteCount)"
                                  : nullptr;
    if (wrong) return node_failure(Failed::condition, wrong, IoStatus::incomplete);
    written_ += static_cast<u32>(frames.samples.size());
    if (frames.is_last) {
      looks_ = 0;
      look_.after(waiting_frames() * kSecond / kRate);
    }
    return IoStatus::ok;
  }

  IoStatus performStateChange(AudioState from, AudioState to) override {
    if (to == AudioState::running) return start_channel();
    if (from == AudioState::running) {
      look_.stop();
      haptic_channel.disable();
    }
    if (to == kShimState && from < to) return enable_shim(true);
    if (from == kShimState && to < from) return enable_shim(false);
    return IoStatus::ok;
  }

  static IoStatus enable_shim(bool on) {
    static constexpr NamedSwitch kSwitches[] = {
        {"mShimPS.enable(true)", "mShimPS.enable(false)", [](bool on) { return enable(Block::ashm, on); }},
        {"mShimClk.configure()", "mShimClk.clearConfig()",
         [](bool on) {
           return on ? configure(ClockChoice{Block::ashm_clock, Block::plla, 24'000'000}) : IoStatus::ok;
         }},
        {"mShimClk.enable(true)", "mShimClk.enable(false)",
         [](bool on) { return enable(Block::ashm_clock, on); }},
        {"mShim.enable(true)", "mShim.enable(false)",
         [](bool on) { return dma_power.setClientActive(PowerStateManager::audio, on); }}};
    return enable_all(kSwitches, on);
  }

  static IoStatus start_channel() {
    if (haptic_channel.start() != KSQ_ST_OK)
      return node_failure(Failed::call, "mShimChannel.configure()", IoStatus::device_error);
    haptic_channel.enable(nullptr, nullptr);
    return IoStatus::ok;
  }

  // The hardware says that it has run dry. If it does not, that holds up nobody.
  void look_for_end() {
    if (state() != AudioState::running) return;
    const bool is_over = has_run_dry(KrovPath::detent) && !waiting_frames();
    if (!is_over && ++looks_ < kMostLooks) return look_.after(kPause);
    trace(AudioEvent::output_ended, record->identifier, is_over);
    handleIOCompletion(IoStatus::ok);
  }

  TimerRunLoopEventSource look_{};
  u32 looks_ = 0;
};

constinit OutputNode output;
}  // namespace

AUDIO_NODE(shim, output);

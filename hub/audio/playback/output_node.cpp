// Node 'shim': writes samples to a FIFO of the DMA shim, from which the audio processor reads 48,000 frames per second.
// When the last frame has been read, the node notifies the chains (chain.h) that are playing.
#include <utility>

#include "common/durations.h"
#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/krov/data_paths.h"
#include "hub/audio/drivers/shim_channel.h"
#include "hub/audio/graph/switched_node.h"
#include "hub/audio/playback/named_switch.h"
#include "hub/audio/trace.h"
#include "kernel/power/power.h"

namespace {
IoStatus enable_shim(bool on) {
  static constexpr NamedEnableFunction kSwitches[] = {
      {"mShimPS.enable(true)", "mShimPS.enable(false)",
       [](bool on) { return enable(ClockBlockId::ashm, on); }},
      {"mShimClk.configure()", "mShimClk.clearConfig()",
       [](bool on) {
         return on ? configure(ClockSetup{ClockBlockId::ashm_clock, {ClockBlockId::plla, 24'000'000}})
                   : IoStatus::ok;
       }},
      {"mShimClk.enable(true)", "mShimClk.enable(false)",
       [](bool on) { return enable(ClockBlockId::ashm_clock, on); }},
      {"mShim.enable(true)", "mShim.enable(false)", [](bool on) { return audio_shim.enable(on); }}};
  static constinit std::array<UseFlag, std::size(kSwitches)> uses{};
  return enable_all_switches(uses, kSwitches, on);
}

class OutputNode final : public SwitchedNode {
 public:
  constexpr OutputNode() : SwitchedNode(AudioState::pre_warm1) {}

  IoStatus init(RunLoop& run_loop) override {
    set_format({.rate = kSampleRate, .channels = 2});
    end_check_.init<&OutputNode::check_for_playback_end>(this);
    run_loop.addEventSource(end_check_);
    return first_failure(output_shim_channel.init(), audio_shim.init());
  }

  // While the node is not running, it discards all frames at once. It then reports no space, because the sender would
  // otherwise send all frames of a playback without a pause.
  u32 outputFramesAvailable() override {
    return state() == AudioState::running ? output_shim_channel.getBytesAvailable() / kFrameSize : 0;
  }

 private:
  static constexpr u32 kSampleRate = 48'000, kChannelCount = 2, kFrameSize = 4;
  static constexpr u64 kPlaybackEndCheckDelay = 200;  // in microseconds
  static constexpr u32 kMaxPlaybackEndChecks = 30;

  IoStatus enable(bool on) override { return enable_shim(on); }

  IoStatus write_samples(const AudioFrames& frames) override {
    const u64 size = frames.samples.size();
    if (size > output_shim_channel.getBytesAvailable())
      return log_node_failure(FailureKind::condition, "!(bytesAvailable < inByteCount)",
                              IoStatus::incomplete);
    u32 written = 0;
    const IoStatus status =
        log_node_failure(FailureKind::call, "mShimChannel.writeData(inBuffer, &bytesWritten)",
                         output_shim_channel.writeData(frames.samples, written));
    if (status != IoStatus::ok) return status;
    if (written != size)
      return log_node_failure(FailureKind::condition, "!(bytesWritten != inByteCount)", IoStatus::incomplete);
    written_ += written;
    if (frames.is_last) {
      end_checks_ = 0;
      end_check_.signal_after(u64{output_shim_channel.held() / kFrameSize} * kSecond / kSampleRate);
    }
    return IoStatus::ok;
  }

  IoStatus perform_state_change(AudioState from, AudioState to) override {
    if (to == AudioState::running) return start_channel();
    if (from == AudioState::running) stop_channel();
    return SwitchedNode::perform_state_change(from, to);
  }

  static IoStatus start_channel() {
    constexpr ShimChannelConfig kTransfer{.burst = kChannelCount, .bits = 8 * kFrameSize / kChannelCount};
    had_underflow(KrovPath::detent);  // ignore earlier underruns
    const IoStatus status = log_node_failure(FailureKind::call, "mShimChannel.configure()",
                                             output_shim_channel.reconfigure(bytes_of(kTransfer)));
    if (status != IoStatus::ok) return status;
    return log_node_failure(FailureKind::call, "mShimChannel.enable(true)", output_shim_channel.enable(true));
  }
  void stop_channel() {
    end_check_.stop();
    pause(false);
    ignore(
        log_node_failure(FailureKind::call, "mShimChannel.enable(false)", output_shim_channel.enable(false)));
    ignore(log_node_failure(FailureKind::call, "mShimChannel.reset()", output_shim_channel.reset()));
  }

  // Keeps the core awake while check_for_playback_end() waits for its next check, because these waits are short.
  void pause(bool on) {
    if (std::exchange(pauses_, on) != on) _ksq_power_hold_update(on);
  }

  // Checks whether playback has ended, which the hardware shows by an underrun. If the underrun is not reported,
  // playback ends after a time limit.
  void check_for_playback_end() {
    if (state() != AudioState::running) return;
    const bool is_empty = !output_shim_channel.held();
    const bool is_over = had_underflow(KrovPath::detent) && is_empty;
    const bool waits = !is_over && ++end_checks_ < kMaxPlaybackEndChecks;
    pause(waits);
    if (waits) return end_check_.signal_after(kPlaybackEndCheckDelay);
    trace(AudioEvent::output_ended, record->identifier, is_empty, true);
    handleIOCompletion(IoStatus::ok);
  }

  TimerRunLoopEventSource end_check_{};
  u32 end_checks_ = 0;
  bool pauses_ = false;
};

constinit OutputNode output;
}  // namespace

AUDIO_NODE(shim, output);

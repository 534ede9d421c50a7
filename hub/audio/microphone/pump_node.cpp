// 'in0 ': the pump. It moves the microphone's samples to everybody who takes them.
#include "hub/audio/graph/node.h"
#include "hub/sensors/systick.h"

namespace {
class PumpNode final : public AudioNode {
 public:
  IoStatus init(RunLoop& run_loop) override {
    tick_.init<&PumpNode::pump>(this);
    run_loop.addEventSource(tick_);
    return IoStatus::ok;
  }

 private:
  static constexpr u64 kPeriod = 20'000;
  static constexpr u32 kCapacity = 1664;

  IoStatus performStateChange(AudioState from, AudioState to) override {
    if (to == AudioState::running) tick_.start(kPeriod);
    if (from == AudioState::running) tick_.stop();
    return IoStatus::ok;
  }

  // Few samples are not worth the way.
  void pump() {
    AudioNode* const source = upstream();
    if (state() != AudioState::running || !source) return;
    ++passes_;
    const u32 frame = format.frame_size(), least = kCapacity / frame / 8 * frame;
    u32 size = std::min(source->inputBytesAvailable(), kCapacity);
    for_running_sinks([&](AudioNode& sink) { size = std::min(size, sink.outputBytesAvailable()); });
    if (size < least) return;
    AudioFrames frames;
    if (source->readInputFrames(std::span(buffer_).first(size / frame * frame), frames) != IoStatus::ok)
      return;
    const u32 moved = static_cast<u32>(frames.samples.size());
    read_ += moved;
    for_running_sinks([&](AudioNode& sink) {
      ignore(sink.writeOutputFrames(frames));
      written_ += moved;
    });
  }

  SystickTimerSource tick_;
  alignas(8) std::array<std::byte, kCapacity> buffer_{};
};

constinit PumpNode pump;
}  // namespace

AUDIO_NODE(in0, pump);

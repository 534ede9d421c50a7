// 'grdy': moves samples to the output as soon as there is room for them, until their source has ended. Where the source or
// the output stands still, it gives up after a while, and whoever plays hears of the end.
#include "hub/audio/graph/node.h"
#include "hub/audio/trace.h"

namespace {
class GreedyNode final : public AudioNode {
 public:
  IoStatus init(RunLoop& run_loop) override {
    next_round_.init<&GreedyNode::move>(this);
    run_loop.addEventSource(next_round_);
    return IoStatus::ok;
  }

  IoStatus processData() override {
    ++calls_;
    idle_rounds_in_a_row_ = 0;
    pause_began_ = 0;
    move();
    return IoStatus::ok;
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  static constexpr u64 kRefill = 5000, kPause = 125;  // microseconds
  static constexpr u32 kCapacity = 1024, kFrame = 4, kMostIdleRounds = 5;

  IoStatus performStateChange(AudioState from, AudioState) override {
    if (from == AudioState::running) next_round_.stop();
    return IoStatus::ok;
  }

  void move() {
    AudioNode* const source = upstream();
    if (state() != AudioState::running || !source) return;
    if (pause_began_) idle_time_ += static_cast<u32>(HMX_get_time() - std::exchange(pause_began_, 0));
    bool has_moved = false;
    while (!source->hasEnded() && move_some(*source)) has_moved = true;
    if (source->hasEnded()) return finish();
    if (has_moved) {
      idle_rounds_in_a_row_ = 0;
      return next_round_.after(kRefill);
    }
    ++idle_rounds_;
    if (++idle_rounds_in_a_row_ == kMostIdleRounds) {
      trace(AudioEvent::output_stalled, ++timeouts_, source->inputBytesAvailable());
      return finish();
    }
    pause_began_ = HMX_get_time();
    next_round_.after(kPause);
  }

  bool move_some(AudioNode& source) {
    ++passes_;
    u32 size = std::min(kCapacity, source.inputBytesAvailable());
    for_running_sinks([&](AudioNode& sink) { size = std::min(size, sink.outputBytesAvailable()); });
    if (size < kFrame) return false;
    AudioFrames frames;
    if (source.readInputFrames(std::span(buffer_).first(size / kFrame * kFrame), frames) != IoStatus::ok)
      return false;
    position_ = frames.position;
    read_ += static_cast<u32>(frames.samples.size());
    give(frames);
    return true;
  }

  void finish() {
    give({{}, HMX_get_time(), position_, true});
    trace(AudioEvent::samples_moved, record->identifier);
  }
  void give(const AudioFrames& frames) {
    for_running_sinks([&](AudioNode& sink) {
      ignore(sink.writeOutputFrames(frames));
      written_ += static_cast<u32>(frames.samples.size());
    });
  }

  template <u32 GreedyNode::*counter>
  static constexpr NodeProperty counts(u32 id) {  // writing it sets it to 0
    return readable<counter>(id, [](AudioNodeBase& node, Bytes) {
      return static_cast<GreedyNode&>(node).*counter = 0, IoStatus::ok;
    });
  }
  u32 timeouts_ = 0, calls_ = 0, idle_rounds_ = 0, idle_time_ = 0;

  alignas(8) std::array<std::byte, kCapacity> buffer_{};
  u32 idle_rounds_in_a_row_ = 0;
  u64 pause_began_ = 0, position_ = 0;
  TimerRunLoopEventSource next_round_{};
};

constinit const NodeProperties GreedyNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own = {counts<&GreedyNode::timeouts_>(300), counts<&GreedyNode::calls_>(301),
            counts<&GreedyNode::idle_rounds_>(302), counts<&GreedyNode::idle_time_>(303)},
};

constinit GreedyNode greedy;
}  // namespace

AUDIO_NODE(grdy, greedy);

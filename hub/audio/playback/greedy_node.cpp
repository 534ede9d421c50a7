// Node 'grdy': copies samples to the output whenever there is space, until the source has ended. If the source or the
// output stalls, the node gives up after a while and the client is notified of the end.
#include "hub/audio/graph/io_handler.h"
#include "hub/audio/trace.h"
#include "kernel/power/power.h"

namespace {
alignas(8) constinit std::array<std::byte, 1024> buffer{};

class PlaybackPumpNode final : public IoHandlerNode {
 public:
  constexpr PlaybackPumpNode() : IoHandlerNode(buffer) {}

  IoStatus init(RunLoop& run_loop) override {
    set_format({.rate = 48'000, .channels = 2});
    next_round_.init<&PlaybackPumpNode::move_all_frames>(this);
    run_loop.addEventSource(next_round_);
    return IoStatus::ok;
  }

  IoStatus processData() override {
    ++calls_;
    idle_rounds_in_a_row_ = 0;
    is_processing_ = true;
    move_all_frames();
    return IoStatus::ok;
  }
  bool is_processing() const override { return is_processing_; }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  static constexpr u64 kRefillDelay = 5000, kRetryDelay = 125;  // in microseconds
  static constexpr u32 kMaxIdleRounds = 5;

  IoStatus perform_state_change(AudioState from, AudioState) override {
    if (from == AudioState::running) {
      is_processing_ = false;
      next_round_.stop();
      pause(false);
    }
    return IoStatus::ok;
  }

  // Starts or ends a pause between two attempts to move samples. The core stays awake during a pause, because it is
  // short.
  void pause(bool on) {
    if (on == (pause_began_ != 0)) return;
    _ksq_power_hold_update(on);
    const u64 now = HMX_get_time();
    if (!on) idle_time_ += static_cast<u32>(now - pause_began_);
    pause_began_ = on ? now : 0;
  }

  void move_all_frames() {
    pause(false);
    if (state() != AudioState::running) return;
    if (idle_rounds_in_a_row_ == kMaxIdleRounds) return abort_playback();
    bool has_moved = false, has_ended = false;
    while (move_frames(1, has_ended)) has_moved = true;
    if (has_ended) return finish();
    if (has_moved) {
      idle_rounds_in_a_row_ = 0;
      return next_round_.signal_after(kRefillDelay);
    }
    ++idle_rounds_;
    ++idle_rounds_in_a_row_;
    pause(true);
    next_round_.signal_after(kRetryDelay);
  }

  void abort_playback() {
    bool has_ended = false;
    const u32 waiting = available_frames(has_ended);
    trace(AudioEvent::output_stalled, ++timeouts_, waiting, downstream_space());
    finish();
  }

  void finish() {
    is_processing_ = false;
    forward_frames({.time = HMX_get_time(), .position = last_position_, .is_last = true});
    trace(AudioEvent::samples_moved, record->identifier);
  }

  template <u32 PlaybackPumpNode::*counter>
  static constexpr NodeProperty counts(u32 id) {  // writing the property resets the counter
    return readable_property<counter>(id, [](AudioNodeBase& node, Bytes) {
      static_cast<PlaybackPumpNode&>(node).*counter = 0;
      return IoStatus::ok;
    });
  }
  u32 timeouts_ = 0, calls_ = 0, idle_rounds_ = 0, idle_time_ = 0;

  bool is_processing_ = false;
  u32 idle_rounds_in_a_row_ = 0;
  u64 pause_began_ = 0;  // 0: not pausing
  TimerRunLoopEventSource next_round_{};
};

constinit const NodeProperties PlaybackPumpNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own = {counts<&PlaybackPumpNode::timeouts_>(300), counts<&PlaybackPumpNode::calls_>(301),
            counts<&PlaybackPumpNode::idle_rounds_>(302), counts<&PlaybackPumpNode::idle_time_>(303)},
};

constinit PlaybackPumpNode greedy;
}  // namespace

AUDIO_NODE(grdy, greedy);

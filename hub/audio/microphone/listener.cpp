#include "hub/audio/microphone/listener.h"

#include <utility>

#include "hub/audio/failure.h"

IoStatus ListenerNode::perform_state_change(AudioState, AudioState to) {
  if (to == AudioState::running) sounded_ = false;
  return IoStatus::ok;
}

IoStatus ListenerNode::write_samples(const AudioFrames& frames) {
  if (!listener) return IoStatus::ok;
  AudioFrames frames_read = frames;
  frames_read.samples = frames.samples.first(std::min<u64>(frames.samples.size(), kMaxWriteSize));
  const bool sounds = AudioChain::is_any_output_powered();
  listener->on_samples(frames_read, std::exchange(sounded_, sounds) || sounds);
  written_ += static_cast<u32>(frames_read.samples.size());
  return IoStatus::ok;
}

constinit const NodeProperties ListenerNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own =
        {
            readable_property<&ListenerNode::slot_memory_size>(200),
            readable_property<&ListenerNode::slots_>(201),
            // Only clients inside the image can register: a callback address from outside must never be called.
            {kListenerRegistrationProperty, nullptr,
             [](AudioNodeBase&, Bytes) { return log_node_failure(IoStatus::not_writable); }},
        },
};

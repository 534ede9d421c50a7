#include "hub/audio/graph/io_handler.h"

using enum AudioDirection;

AudioNode* IoHandlerNode::source() const {
  AudioNode* source = nullptr;
  for_each_neighbour(upstream, [&](AudioNode& node) { source = &node; });
  return source;
}
u32 IoHandlerNode::available_frames(bool& has_ended) const {
  has_ended = false;
  AudioNode* const from = source();
  return from ? from->inputFramesAvailable(has_ended) : 0;
}
u32 IoHandlerNode::downstream_space() const {
  u32 room = ~0u;
  for_each_neighbour(downstream,
                     [&](AudioNode& sink) { room = std::min(room, sink.outputFramesAvailable()); });
  return room;
}

u32 IoHandlerNode::move_frames(u32 min_frames, bool& has_ended) {
  ++passes_;
  const u32 count = std::min({available_frames(has_ended), capacity(), downstream_space()});
  if (!count || count < min_frames) return 0;
  AudioFrames frames;
  const u32 frame = input_format().frame_size();
  if (source()->readInputFrames(buffer_.first(u64{count} * frame), frames) != IoStatus::ok) return 0;
  last_position_ = frames.position;
  read_ += static_cast<u32>(frames.samples.size());
  forward_frames(frames);
  return static_cast<u32>(frames.samples.size()) / frame;
}

void IoHandlerNode::forward_frames(const AudioFrames& frames) {
  for_each_neighbour(downstream, [&](AudioNode& sink) {
    ignore(sink.writeOutputFrames(frames));
    written_ += static_cast<u32>(frames.samples.size());
  });
}

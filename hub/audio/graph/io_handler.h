// A node that copies samples through its own buffer, from the previous node to all following nodes.
#pragma once
#include "hub/audio/graph/node.h"

class IoHandlerNode : public AudioNode {
 protected:
  constexpr explicit IoHandlerNode(std::span<std::byte> buffer) : buffer_(buffer) {}
  ~IoHandlerNode() = default;

  // Copies as many frames as are available and fit into all following nodes, but only if there are at least
  // `min_frames` frames. Returns the number of copied frames.
  u32 move_frames(u32 min_frames, bool& has_ended);
  void forward_frames(const AudioFrames& frames);

  // These functions return numbers of frames.
  u32 capacity() const { return static_cast<u32>(buffer_.size()) / input_format().frame_size(); }
  u32 available_frames(bool& has_ended) const;
  u32 downstream_space() const;  // space in the following nodes, in frames

  u64 last_position_ = 0;  // position of the source at the last read

 private:
  AudioNode* source() const;

  const std::span<std::byte> buffer_;
};

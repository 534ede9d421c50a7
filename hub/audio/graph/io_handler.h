// A node that copies samples through its own buffer, from the previous node to all following ones.
#pragma once
#include "hub/audio/graph/node.h"

class IoHandlerNode : public AudioNode {
 protected:
  constexpr explicit IoHandlerNode(std::span<std::byte> buffer) : buffer_(buffer) {}
  ~IoHandlerNode() = default;

  // Copies as many frames as are available and fit into all following nodes, if there are at least `least`. Returns
  // their number.
  u32 move_frames(u32 least, bool& has_ended);
  void give(const AudioFrames& frames);

  // In frames.
  u32 capacity() const { return static_cast<u32>(buffer_.size()) / input_format().frame_size(); }
  u32 frames_before(bool& has_ended) const;
  u32 room_behind() const;  // in frames

  u64 last_position_ = 0;  // of the source, at the last read

 private:
  AudioNode* source() const;

  const std::span<std::byte> buffer_;
};

// A node that moves samples through a buffer of its own: from the one before it to all behind it.
#pragma once
#include "hub/audio/graph/node.h"

class IoHandlerNode : public AudioNode {
 protected:
  constexpr explicit IoHandlerNode(std::span<std::byte> buffer) : buffer_(buffer) {}
  ~IoHandlerNode() = default;

  // As many frames as there are and everybody has room for, unless these are too few. Says how many have been moved.
  u32 move_frames(u32 least, bool& has_ended);
  void give(const AudioFrames& frames);

  u32 capacity() const { return static_cast<u32>(buffer_.size()) / input_format().frame_size(); }  // frames
  u32 frames_before(bool& has_ended) const;
  u32 room_behind() const;  // for frames

  u64 last_position_ = 0;  // of the source

 private:
  AudioNode* source() const;

  const std::span<std::byte> buffer_;
};

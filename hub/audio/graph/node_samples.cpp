// Input and output of samples at a node.
#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"

u32 AudioNode::inputFramesAvailable(bool& has_ended) {
  has_ended = false;
  return 0;
}

IoStatus AudioNode::readInputFrames(std::span<std::byte> buffer, AudioFrames& frames) {
  u32 size = 0;
  const IoStatus status = read_samples(buffer, size);
  ++passes_;
  read_ += size;
  position_ += size / output_format().frame_size();
  frames = {.samples = buffer.first(size), .time = HMX_get_time(), .position = position_};
  return status;
}

IoStatus AudioNode::writeOutputFrames(const AudioFrames& frames) {
  if (state_ != AudioState::running) {
    dropped_ = static_cast<u32>(frames.samples.size());
    return IoStatus::ok;
  }
  ++passes_;
  return write_samples(frames);
}

IoStatus AudioNode::setOutputEventSource(const OutputEventSource& source) {
  if (!source.service) return log_node_failure(IoStatus::bad_argument);
  event_source_ = source;
  return IoStatus::ok;
}
IoStatus AudioNode::getOutputEventSource(OutputEventSource& source) const {
  if (!hasOutputEventSource()) return log_node_failure(IoStatus::no_mapping);
  source = event_source_;
  return IoStatus::ok;
}

void AudioNode::modify_register_copy(std::span<std::byte> image, u64 offset, u32 mask, u32 value) {
  const auto field = image.subspan(offset, sizeof value);
  u32 word;
  std::memcpy(&word, field.data(), sizeof word);
  word = (word & ~mask) | (value & mask);
  std::memcpy(field.data(), &word, sizeof word);
}

// Whoever takes the microphone's samples inside the image. Each place of the graph serves one.
#pragma once
#include "hub/audio/graph/chain.h"

class AudioListener {
 public:
  // On the audio run loop; the samples are gone afterwards. They are disturbed while the watch itself sounds.
  virtual void hear(const AudioFrames& frames, bool is_disturbed) = 0;
  virtual IoStatus control(u32 /*type*/, Bytes /*message*/) { return IoStatus::unsupported; }  // by the host

 protected:
  ~AudioListener() = default;
};

class ListenerNode final : public AudioNode {
 public:
  constexpr explicit ListenerNode(u32 slots = 4) : slots_(slots) {}

  static constexpr u32 kMostBytes = 1152;
  u32 outputFramesAvailable() override { return kMostBytes / input_format().frame_size(); }

  AudioListener* listener = nullptr;

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  IoStatus perform_state_change(AudioState from, AudioState to) override;
  IoStatus write_samples(const AudioFrames& frames) override;
  u32 slots_size() const { return slots_ * (kMostBytes + sizeof(AudioPacket)); }

  const u32 slots_;       // that a listener may keep samples in
  bool sounded_ = false;  // with the samples before, since it runs
};

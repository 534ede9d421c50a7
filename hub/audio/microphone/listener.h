// A client inside the image that gets the microphone's samples. Each listener node serves one client.
#pragma once
#include "hub/audio/graph/chain.h"

class AudioListener {
 public:
  // Called on the audio run loop; the samples are only valid during the call. `is_disturbed` is true while the watch
  // itself plays a sound.
  virtual void on_samples(const AudioFrames& frames, bool is_disturbed) = 0;
  // Handles a control message of the host.
  virtual IoStatus control(u32 /*type*/, Bytes /*message*/) { return IoStatus::unsupported; }

 protected:
  ~AudioListener() = default;
};

class ListenerNode final : public AudioNode {
 public:
  constexpr explicit ListenerNode(u32 slots = 4) : slots_(slots) {}

  static constexpr u32 kMaxWriteSize = 1152;
  u32 outputFramesAvailable() override { return kMaxWriteSize / input_format().frame_size(); }

  AudioListener* listener = nullptr;

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  IoStatus perform_state_change(AudioState from, AudioState to) override;
  IoStatus write_samples(const AudioFrames& frames) override;
  u32 slot_memory_size() const { return slots_ * (kMaxWriteSize + sizeof(AudioPacket)); }

  const u32 slots_;       // number of slots in which a listener can keep samples
  bool sounded_ = false;  // the watch was playing during the previous samples
};

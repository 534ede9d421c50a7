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
  static constexpr u32 kMostBytes = 1152;

  u32 outputBytesAvailable() override { return kMostBytes; }
  IoStatus writeOutputFrames(const AudioFrames& frames) override {
    ++passes_;
    if (!listener) return IoStatus::ok;
    const bool sounds = AudioChain::is_any_output_powered();
    listener->hear(frames, std::exchange(sounded_, sounds) || sounds);
    written_ += static_cast<u32>(frames.samples.size());
    return IoStatus::ok;
  }

  AudioListener* listener = nullptr;

 private:
  bool sounded_ = false;  // with the samples before
};

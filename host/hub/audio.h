// The host's side of the audio service: powers chains, asks nodes, and listens.
#pragma once
#include "host/hub/driver.h"
#include "hub/audio/protocol.h"

namespace host {

struct HubSound {
  AudioStreamPosition stream;  // its end
  AudioPacket packet;
  std::vector<s16> samples;
};

class HubAudio {
 public:
  explicit HubAudio(HubDriver& driver);

  IoStatus power(u32 chain, u32 state);  // both are four characters
  HubAnswer command(NodeCommand command, std::span<const u32> words, std::span<const std::byte> data = {},
                    u32 longest_answer = 0);                     // of those that are too long for a packet
  HubAnswer property(u32 node, u32 id, u32 longest_answer = 0);  // without its size
  IoStatus set(u32 node, u32 id, std::span<const std::byte> value);
  template <typename T>
  requires std::is_trivially_copyable_v<T> IoStatus set(u32 node, u32 id, const T& value) {
    return set(node, id, bytes_of(value));
  }

  std::vector<HubSound> sounds;
  std::vector<s16> history;                             // what was heard before the host listened
  std::function<void(const HubSound& sound)> on_sound;  // instead of keeping either
  std::vector<AudioPacket> wakes;                       // a node has begun to listen by itself

 private:
  void take(const HubReport& report);

  HubService& service_;
  u32 sequence_ = 0;
};

}  // namespace host
